// What is only shown does without related files that are not there.
#pragma once

namespace records {

// While it lives, related files that were looked for in vain count as empty. Nobody can tell what they hold,
// so an Action, which may store what follows from it, fails for them as ever.
class ForShowing {
public:
    ForShowing();
    ~ForShowing();
    ForShowing(const ForShowing &) = delete;
    ForShowing &operator=(const ForShowing &) = delete;
    // What is worked out now may lack such files: nobody may take it for what is stored.
    static bool isOn();
};

} // namespace records

// Open files that turn out to be damaged: the person may recover each, once it is told.
#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <vector>

namespace shell {

class DamagedFiles {
public:
    DamagedFiles(); // takes damage from what tells of files that cannot be written
    ~DamagedFiles();
    DamagedFiles(const DamagedFiles &) = delete;
    DamagedFiles &operator=(const DamagedFiles &) = delete;

    // For the idle round. `open` shows the recovered file.
    void tell(const std::function<void(const std::string &path)> &open);

private:
    std::function<void(const std::string &path, int16_t error)> m_others;
    // By their documents' ids: a recovered file has the path of the damaged one.
    std::vector<int> m_found; // 0: one that could not be written
    std::set<int> m_told;
};

} // namespace shell

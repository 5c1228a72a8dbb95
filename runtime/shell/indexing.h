// Indexes that finds wished for are made while nobody does anything.
#pragma once

#include <QTimer>

namespace shell {

class Indexing : public QObject {
public:
    Indexing();
    void idle(); // for the idle round

private:
    void goOn();

    QTimer m_timer;
};

} // namespace shell

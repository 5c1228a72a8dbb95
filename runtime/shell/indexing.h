// Indexes that finds wished for are made while nobody does anything.
#pragma once

#include <QTimer>

namespace shell {

class Indexing : public QObject {
public:
    Indexing();
    void idle(); // for the idle round

protected:
    bool eventFilter(QObject *receiver, QEvent *event) override;

private:
    void goOn();

    QTimer m_timer;
    uint32_t m_lastInput = 0;
};

} // namespace shell

// Commands for another program that listens on a socket of this user; README.md tells what is said there.
#include "runtime/services/ownservices.h"

#include <QDeadlineTimer>
#include <QLocalSocket>
#include <QRegularExpression>
#include <QStandardPaths>

namespace services {
namespace {

constexpr int Patience = 10'000;

// One line for each thing said, and one for each answer.
class Conversation {
public:
    Conversation(const QString &service, const QString &topic) : m_service(service), m_topic(topic) {
        static const QRegularExpression others("[^a-z0-9_-]");
        const QString folder = QStandardPaths::writableLocation(QStandardPaths::RuntimeLocation);
        m_socket.connectToServer(folder + "/varelo-" + service.toLower().replace(others, "_"));
        m_works = m_socket.waitForConnected(Patience) && say("TOPIC " + topic);
    }

    bool isWith(const QString &service, const QString &topic) {
        m_socket.waitForReadyRead(5); // else it may have ended, and nobody knows yet
        return m_works && m_socket.state() == QLocalSocket::ConnectedState &&
               m_service.compare(service, Qt::CaseInsensitive) == 0 &&
               m_topic.compare(topic, Qt::CaseInsensitive) == 0;
    }
    bool works() const { return m_works; }
    bool say(QString line) {
        m_socket.write(line.remove('\n').toUtf8() + '\n');
        ++m_awaited;
        const QDeadlineTimer end(Patience);
        while (true) {
            while (m_socket.canReadLine()) {
                const QByteArray answer = m_socket.readLine().trimmed();
                if (--m_awaited == 0) return answer == "OK"; // earlier ones came too late for their steps
            }
            if (end.hasExpired() || !m_socket.waitForReadyRead(int(end.remainingTime()))) return false;
        }
    }

private:
    QString m_service, m_topic;
    QLocalSocket m_socket;
    int m_awaited = 0;
    bool m_works = false;
};
std::unique_ptr<Conversation> conversation;

Answer<QString> topicOf(StepCall &call, const ExchangeParameters &step) {
    if (step.topicIsFile) return fileOfStep(call);
    const Answer<Text> text = textOfStep(call, step.topic);
    return text ? Answer<QString>(toQString(*text)) : text.failure();
}

// The one that is open goes on when it is with the same partner about the same topic.
bool converse(StepCall &call, const ExchangeParameters &step) {
    const Answer<Text> service = textOfStep(call, step.service);
    const Answer<QString> topic = topicOf(call, step);
    if (!service || !topic || service->empty() || topic->isEmpty()) {
        endExchange();
        return false;
    }
    const QString partner = toQString(*service);
    if (conversation && conversation->isWith(partner, *topic)) return true;
    endExchange(); // first: a partner may talk with one at a time
    conversation = std::make_unique<Conversation>(partner, *topic);
    if (!conversation->works()) endExchange();
    return conversation != nullptr;
}

} // namespace

void endExchange() {
    conversation = nullptr;
}

Failure exchangeDataStep(StepCall &call) {
    ExchangeParameters step;
    if (!fromParameters(call.step.parameters, step)) return Fail::NoParameter;
    if (!converse(call, step)) return Fail::NotAvailable;
    const Answer<Text> command = textOfStep(call, step.command);
    if (!command || command->empty()) return Fail::NotAvailable;
    return conversation->say("EXECUTE " + toQString(*command)) ? Fail::None : Fail::NotAvailable;
}

} // namespace services

#include "runtime/sharing/sharing.h"

#include "runtime/sharing/guest.h"
#include "runtime/sharing/host.h"

#include <QTimer>

#include <algorithm>

namespace sharing {
namespace {

class Network : public SharedFiles, public Observer {
public:
    explicit Network(const Settings &settings) : m_settings(settings), m_host(settings) {}

    Failure begin() override {
        if (m_depth++ > 0) return {}; // while it follows what others have changed
        Failure failure = m_host.takeTurn();
        for (const auto &link : m_links)
            if (!failure && link->isUsed()) failure = link->takeTurn();
        return failure;
    }
    Failure commit(const std::vector<Change> &changes) override {
        for (const auto &link : m_links)
            if (Failure failure = link->commit(changes)) return failure;
        m_host.prepare(changes);
        return {};
    }
    void end(bool kept) override {
        if (--m_depth == 0)
            for (const auto &link : m_links)
                link->endTurn(kept);
        m_host.endTurn(kept);
        // What came with the last answer is in memory already: no event tells of it.
        QTimer::singleShot(0, &m_later, [this] {
            for (const auto &link : m_links)
                link->serve();
            m_host.serve();
        });
    }

    Answer<File> open(const std::string &path, const OpenOptions &options) override {
        const std::string place = path.substr(HostScheme.size());
        const size_t slash = place.find('/');
        if (slash == std::string::npos) return Failure(Fail::NoFile);
        const Answer<Link *> link = linkTo(place.substr(0, slash));
        if (!link) return link.failure();
        return (*link)->open(path, toText(QString::fromStdString(place.substr(slash + 1))), options);
    }
    Answer<File> openAgain(Document &document, const Text &password) override {
        for (const auto &link : m_links)
            if (link->has(document)) return link->openAgain(document, password);
        return Failure(HostLost, {}, document.title());
    }

    void opened(Document &document) override {
        for (const auto &link : m_links)
            link->opened(document);
    }
    void closing(Document &document) override {
        m_host.share(document, false);
        for (const auto &link : m_links)
            link->close(document.path());
    }

    Answer<Link *> linkTo(const std::string &address) {
        std::erase_if(m_links, [](const auto &link) { return link->isLost() && !link->isUsed(); });
        const auto known = std::ranges::find_if(m_links, [&](const auto &link) { return link->address() == address && !link->isLost(); });
        if (known != m_links.end()) return known->get();
        std::string why;
        auto connection = network::Connection::to(address, m_settings.password, 5000, &why);
        if (!connection) return Failure(HostLost, {}, toText(QString::fromStdString(why)));
        m_links.push_back(std::make_unique<Link>(address, std::move(connection), m_settings));
        // The same order everywhere: nobody waits for whoever waits for him.
        Link *made = m_links.back().get();
        std::ranges::sort(m_links, {}, [](const auto &link) { return link->address(); });
        return made;
    }

    Settings m_settings;
    Host m_host;
    std::vector<std::unique_ptr<Link>> m_links;
    QObject m_later;
    int m_depth = 0;
};

std::unique_ptr<Network> &network() {
    static std::unique_ptr<Network> one;
    return one;
}

} // namespace

Failure start(const Settings &settings) {
    stop();
    auto made = std::make_unique<Network>(settings);
    if (!settings.host.empty())
        if (Failure failure = made->m_host.listen()) return failure;
    network() = std::move(made);
    setSharedFiles(network().get());
    return {};
}

void stop() {
    setSharedFiles(nullptr);
    network().reset();
}

bool isOn() {
    return network() != nullptr;
}

std::string address() {
    return network() ? network()->m_host.address() : std::string();
}

void share(Document &document, bool on) {
    if (network()) network()->m_host.share(document, on);
}

bool isShared(const Document &document) {
    return network() && network()->m_host.isShared(document.id());
}

std::vector<Text> guestsOf(const Document &document) {
    return network() ? network()->m_host.guestsOf(document.id()) : std::vector<Text>();
}

std::vector<Text> filesOf(const std::string &address) {
    if (!network()) return {};
    const Answer<Link *> link = network()->linkTo(address);
    return link ? (*link)->listFiles().valueOr({}) : std::vector<Text>();
}

bool isLost(const Document &document) {
    return network() && isOnHost(document.path()) &&
           std::ranges::none_of(network()->m_links, [&](const auto &link) { return link->has(document) && !link->isLost(); });
}

} // namespace sharing

#include "runtime/sharing/sharing.h"

#include "runtime/sharing/guest.h"
#include "runtime/sharing/host.h"

#include <QTimer>

#include <algorithm>
#include <chrono>

namespace sharing {
namespace {

class Network;
std::unique_ptr<Network> &network();

class Network : public SharedFiles, public Observer {
public:
    explicit Network(const Settings &settings) : m_settings(settings), m_host(settings) {}

    Failure begin() override {
        if (m_depth++ > 0 || isFollowing()) return {};
        // In the same order everywhere: nobody waits for whoever waits for him.
        const std::string own = m_host.address();
        Failure failure;
        bool hasOwn = false;
        for (const auto &link : m_links) {
            if (!hasOwn && own < link->address()) {
                if (failure = m_host.takeTurn(); failure) return failure;
                hasOwn = true;
            }
            if (link->isUsed()) failure = link->takeTurn();
            if (failure) return failure;
        }
        return hasOwn ? Failure() : m_host.takeTurn();
    }
    Failure commit(const std::vector<Change> &changes) override {
        if (isFollowing()) return {};
        for (const auto &link : m_links)
            if (Failure failure = link->commit(changes)) return failure;
        m_host.prepare(changes);
        return {};
    }
    void end(bool kept) override {
        --m_depth;
        if (isFollowing()) return;
        if (m_depth == 0)
            for (const auto &link : m_links)
                link->endTurn(kept);
        m_host.endTurn(kept, m_depth == 0);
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

    std::string hostedAs(const std::string &path) override {
        Bytes record;
        if (engine::readHosting(path, record)) return {};
        const std::string place = hostedPlace(record);
        return place.empty() || !isShared(place) ? std::string() : place;
    }
    std::string findBeside(const Document &document, const std::vector<Text> &names) override {
        const std::string folder = document.path().substr(0, document.path().rfind('/') + 1);
        for (const Text &name : names) {
            const std::string place = folder + toQString(name).toStdString();
            if (!name.empty() && (documentAt(place) || isShared(place))) return place;
        }
        return {};
    }
    Failure waitForOthers(Document &document) override { return m_host.waitForGuests(document); }
    Use use(const Document &document) override {
        for (const auto &link : m_links)
            if (link->has(document)) return link->use(document);
        return {1 + int(m_host.guestsOf(document.id()).size()), m_host.isShared(document.id()), {}, 0};
    }
    bool isShared(const std::string &place) {
        const size_t slash = place.rfind('/');
        const Answer<Link *> link = linkTo(place.substr(HostScheme.size(), slash - HostScheme.size()));
        const std::vector<Text> files = link ? (*link)->listFiles().valueOr({}) : std::vector<Text>();
        const Text name = toText(QString::fromStdString(place.substr(slash + 1)));
        return std::ranges::any_of(files, [&](const Text &file) {
            return EqualString(file, name) || EqualString(file.substr(0, LongestHosted), name);
        });
    }

    // A program that was killed may have left its address there.
    void clearHosting(Document &document) {
        Bytes record;
        const bool isOld = !engine::readHosting(document.path(), record) && !record.empty() && record[0];
        if (isOld) engine::writeHosting(document.read().cursor, {});
    }
    void opened(Document &document) override {
        constexpr uint32_t SingleUser = 1;
        const bool isOwn = !isOnHost(document) && !document.readOnly();
        if (isOwn) clearHosting(document);
        if (isOwn && !m_settings.host.empty() && !(windowState(document).flags & SingleUser))
            m_host.share(document, true);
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
        const auto known = std::ranges::find_if(
            m_links, [&](const auto &link) { return link->address() == address && !link->isLost(); });
        if (known != m_links.end()) return known->get();
        std::string why;
        auto connection = network::Connection::to(address, m_settings.password, 5000, &why);
        if (!connection) return Failure(HostLost, {}, toText(QString::fromStdString(why)));
        m_links.push_back(
            std::make_unique<Link>(address, std::move(connection), m_settings, [this] { m_host.serve(); }));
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

// Called from within long work: nothing may be answered here.
void signLife() {
    static auto last = std::chrono::steady_clock::now();
    const auto now = std::chrono::steady_clock::now();
    if (now - last < std::chrono::seconds(1)) return;
    last = now;
    for (const auto &link : network()->m_links)
        link->sign();
    network()->m_host.sign();
}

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
    databaseServices().idle = signLife;
    return {};
}

void stop() {
    setSharedFiles(nullptr);
    databaseServices().idle = nullptr;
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

std::vector<HostedFile> hostedFiles() {
    std::vector<HostedFile> all;
    if (!network()) return all;
    for (const std::string &address : network()->m_settings.hosts) {
        const Answer<Link *> link = network()->linkTo(address);
        const std::vector<Text> files = link ? (*link)->listFiles().valueOr({}) : std::vector<Text>();
        for (const Text &name : files)
            all.push_back({name, (*link)->hostUser(),
                           std::string(HostScheme) + address + "/" + toQString(name).toStdString()});
    }
    return all;
}

void askToClose(const Document &document) {
    if (network()) network()->m_host.tell(document.id(), Say::CloseWanted, document.userName());
}

void tellGuests(const Document &document, const Text &message) {
    if (network()) network()->m_host.tell(document.id(), Say::Told, message);
}

Visits &visits() {
    static Visits visits;
    return visits;
}

} // namespace sharing

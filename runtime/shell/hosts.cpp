#include "runtime/shell/hosts.h"

#include "platform/resources/resources.h"
#include "runtime/scripts/scripts.h"
#include "runtime/sharing/sharing.h"

#include <QAbstractButton>
#include <QTimer>

#include <algorithm>
#include <vector>

namespace shell {
using namespace windows;
namespace {

constexpr int CloseDialog = 1558, Countdown = 1559, Message = 1560, FilesDialog = 5034, Button = 5035;
constexpr int Patience = 30; // seconds until a person counts as absent

struct Wish {         // of a host
    int document = 0; // to be closed; 0: it only says something
    Text host, message;
    bool operator==(const Wish &) const = default;
};
std::vector<Wish> wishes;

// A host that repeats itself is heard once, and of many wishes the last ones.
void add(Wish wish) {
    constexpr size_t Most = 5;
    if (std::ranges::count(wishes, wish)) return;
    wishes.push_back(std::move(wish));
    if (wishes.size() > Most) wishes.erase(wishes.begin());
}

bool agrees(const Text &host, const Text &title) {
    enum { Close = 1, Later = 2, Rest = 4 };
    dialogs::Dialog dialog(CloseDialog, {host, title});
    int left = Patience;
    QTimer timer;
    const auto count = [&] {
        Text text = GetString(Countdown);
        ReplaceAll(text, "^0", std::to_string(left));
        dialog.setText(Rest, text);
        if (left-- > 0) return;
        timer.stop();
        if (QWidget *widget = dialog.widget()) widget->findChild<QAbstractButton *>("item1")->click();
    };
    QObject::connect(&timer, &QTimer::timeout, count);
    count();
    timer.start(1000);
    return dialog.next() == Close;
}

// What is being typed is stored first; refused, the file stays open, and the person sees why.
void closeAsked(const Wish &wish) {
    Document *document = documentById(wish.document);
    if (!document || !agrees(wish.host, document->title())) return;
    document = documentById(wish.document);
    if (!document || (ActiveEdit::isActive() && !ActiveEdit::leave(Leave::Record))) return;
    if (const Failure failure = scripts::closeFile(*document); failure.code > 1) questions().report(failure);
}

} // namespace

std::string askHostedFile() {
    enum { Open = 1, Cancel = 2, Files = 5 };
    const std::vector<sharing::HostedFile> files = sharing::hostedFiles();
    dialogs::Dialog dialog(FilesDialog);
    dialogs::List &list = *dialog.list(Files);
    list.setColumns({{.width = 30}, {}});
    std::vector<dialogs::Row> rows;
    for (const sharing::HostedFile &file : files)
        rows.push_back({.cells = {file.name, file.host}});
    list.setRows(std::move(rows));
    list.setDoubleClickItem(Open);
    if (!files.empty()) list.select(0);
    for (;;) {
        dialog.enable(Open, list.selected() >= 0);
        const int hit = dialog.next();
        if (hit == Cancel) return {};
        if (hit == Open && list.selected() >= 0) return files[size_t(list.selected())].path;
    }
}

void offerHosts(toolbox::FileRequest &request) {
    if (!sharing::isOn()) return;
    request.elsewhere = toQString(GetString(Button));
    request.chooseElsewhere = [] { return QString::fromStdString(askHostedFile()); };
}

void installHosts() {
    sharing::visits().closeWanted = [](int document, const Text &host) { add({document, host, {}}); };
    sharing::visits().told = [](const Text &host, const Text &message) { add({0, host, message}); };
}

// One at a time, and not while a dialog is up.
void answerHosts() {
    if (wishes.empty() || dialogs::isDialogUp()) return;
    const Wish wish = wishes.front();
    wishes.erase(wishes.begin());
    if (wish.document)
        closeAsked(wish);
    else
        dialogs::alert(Message, {wish.host, wish.message});
}

} // namespace shell

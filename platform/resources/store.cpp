#include "platform/resources/store.h"

#include <QDir>
#include <QFile>
#include <QKeySequence>
#include <functional>
#include <set>

namespace resources {

namespace {

// The words of a line; texts in quotes may hold blanks, \" and \n (a line end).
struct Word {
    QString text;
    bool quoted = false;
};

std::vector<Word> splitLine(const QString &line) {
    std::vector<Word> words;
    for (qsizetype i = 0; i < line.size();) {
        if (line[i].isSpace()) {
            ++i;
            continue;
        }
        if (line[i] == '#') break;
        Word word;
        if (line[i] == '"') {
            word.quoted = true;
            for (++i; i < line.size() && line[i] != '"'; ++i) {
                const bool escaped = line[i] == '\\' && i + 1 < line.size();
                if (escaped) ++i;
                word.text += escaped && line[i] == 'n' ? QChar('\n') : line[i];
            }
            ++i;
        } else {
            while (i < line.size() && !line[i].isSpace())
                word.text += line[i++];
        }
        words.push_back(word);
    }
    return words;
}

void appendNumber(Text &bytes, long long value, int size) {
    for (int shift = 8 * (size - 1); shift >= 0; shift -= 8)
        bytes += char(value >> shift);
}

// Reads one file. A line either opens a block ("list 26", "menu 2 ...") or belongs to the one opened last.
class Reader {
public:
    Reader(Store &store, std::string name) : store(store), name(std::move(name)) {}

    void line(const QString &text) {
        ++number;
        words = splitLine(text);
        next = 0;
        spoilt = false;
        if (words.empty()) return;
        const std::string first = words[0].quoted ? "" : words[0].text.toStdString();
        static const std::map<std::string, void (Reader::*)()> blocks{
            {"list", &Reader::list},        {"string", &Reader::string},
            {"table", &Reader::table},      {"patterns", &Reader::patterns},
            {"dialog", &Reader::dialog},    {"menu", &Reader::menu},
            {"cursor", &Reader::cursor},    {"accelerators", &Reader::accelerators},
            {"alert", &Reader::alert},      {"error", &Reader::error},
            {"progress", &Reader::progress}};
        if (const auto block = blocks.find(first); block != blocks.end()) {
            ++next;
            entry = nullptr;
            (this->*block->second)();
        } else if (entry) {
            entry();
        } else {
            wrong("belongs to nothing");
        }
        if (next < words.size()) wrong("\"" + words[next].text.toStdString() + "\" is not understood");
    }

private:
    Store &store;
    std::string name;
    int number = 0;
    bool spoilt = false;
    std::vector<Word> words;
    size_t next = 0;
    std::function<void()> entry;
    std::vector<std::vector<DialogItem> *> open; // items of the dialog, and of its groups not yet ended
    std::set<int> numbers;                       // of its items

    void wrong(const std::string &what) {
        if (!spoilt) store.mistakes.push_back(name + ":" + std::to_string(number) + ": " + what);
        spoilt = true; // what follows on this line is only a consequence
        next = words.size();
    }

    bool more() const { return next < words.size(); }
    bool quotedNext() const { return more() && words[next].quoted; }
    std::string word() {
        if (more()) return words[next++].text.toStdString();
        wrong("ends too early");
        return {};
    }
    int integer() {
        bool fine = false;
        const int value = QString::fromStdString(word()).toInt(&fine, 0);
        if (!fine) wrong("a number is missing");
        return value;
    }
    QString quoted(int limit = 255) {
        if (!quotedNext()) {
            wrong("a text in quotes is missing");
            return {};
        }
        const QString text = words[next++].text;
        if (text.size() > limit) wrong("the text has more than " + std::to_string(limit) + " characters");
        if (toQString(toText(text)) != text) wrong("a character is missing in the internal character set");
        return text;
    }
    bool option(const char *name) {
        if (!more() || words[next].quoted || words[next].text != QLatin1String(name)) return false;
        ++next;
        return true;
    }
    template <class Map, class Key> typename Map::mapped_type &add(Map &map, const Key &key) {
        const auto [at, isNew] = map.try_emplace(key);
        if (!isNew) wrong("this number is taken");
        return at->second;
    }
    std::string key() {
        const std::string keys = word();
        if (QKeySequence(QString::fromStdString(keys)).isEmpty()) wrong("this is no key");
        return keys;
    }

    void list() {
        auto &items = add(store.lists, integer());
        if (option("as")) items = store.lists[integer()];
        const int limit = option("max") ? integer() : 255;
        entry = [this, &items, limit] {
            Text &text = add(items, integer());
            if (option("bytes"))
                while (more())
                    appendNumber(text, integer(), 1);
            else
                text = toText(quoted(limit));
        };
    }
    void string() {
        Text &text = add(store.strings, integer());
        text = toText(quoted());
    }
    void table() {
        const std::string type = word();
        Text &bytes = add(store.tables, std::pair(type, integer()));
        entry = [this, &bytes] { tableLine(bytes); };
    }
    void tableLine(Text &bytes) {
        const std::string kind = word();
        if (kind == "text") { // a length byte and the characters
            const Text text = toText(quoted());
            bytes += char(text.size());
            bytes += text;
            return;
        }
        const int size = kind == "bytes" ? 1 : kind == "words" ? 2 : kind == "longs" ? 4 : 0;
        if (size == 0) return wrong("text, bytes, words or longs is missing");
        while (more())
            appendNumber(bytes, integer(), size);
    }
    void patterns() {
        auto &items = add(store.patterns, integer());
        entry = [this, &items] {
            Pattern &pattern = add(items, integer());
            const QByteArray rows = QByteArray::fromHex(QByteArray::fromStdString(word()));
            if (rows.size() != 8) return wrong("a pattern has 16 hexadecimal digits");
            std::copy(rows.begin(), rows.end(), pattern.begin());
        };
    }
    void dialog() {
        DialogTemplate &dialog = add(store.dialogs, integer());
        dialog.title = quoted();
        open = {&dialog.items};
        numbers.clear();
        entry = [this, &dialog] { dialogItem(dialog); };
    }
    void dialogItem(DialogTemplate &dialog) {
        static const std::map<std::string, DialogItem::Kind> kinds{
            {"user", DialogItem::User},         {"button", DialogItem::Button},  {"check", DialogItem::Check},
            {"radio", DialogItem::Radio},       {"static", DialogItem::Static},  {"edit", DialogItem::Edit},
            {"password", DialogItem::Password}, {"popup", DialogItem::Popup},    {"rows", DialogItem::List},
            {"bar", DialogItem::Progress},      {"group", DialogItem::Group},    {"tabs", DialogItem::Tabs},
            {"page", DialogItem::Page},         {"palette", DialogItem::Palette}};
        DialogItem item;
        item.beside = option("+");
        if (option("end")) {
            if (open.size() == 1) return wrong("nothing is open that could end");
            open.pop_back();
            return;
        }
        const auto kind = kinds.find(word());
        if (kind == kinds.end()) return wrong("there is no such kind of item");
        item.kind = kind->second;
        if (!quotedNext() && more()) item.number = integer();
        if (quotedNext()) item.text = quoted(1000);
        while (more()) {
            if (option("picture"))
                item.picture = integer();
            else if (option("default"))
                dialog.defaultItem = item.number;
            else
                (item.width == 0 ? item.width : item.height) = integer();
        }
        if (item.number != 0 && !numbers.insert(item.number).second) wrong("this item number is taken");
        open.back()->push_back(item);
        const bool holds =
            item.kind == DialogItem::Group || item.kind == DialogItem::Tabs || item.kind == DialogItem::Page;
        if (holds) open.push_back(&open.back()->back().items);
    }
    void alert() { alertIn(store.dialogs); }
    void error() { alertIn(store.errors); }
    void alertIn(std::map<int, DialogTemplate> &alerts) {
        DialogTemplate &alert = add(alerts, integer());
        alert.kind = option("note")      ? DialogTemplate::Note
                     : option("caution") ? DialogTemplate::Caution
                                         : DialogTemplate::Dialog;
        addItem(alert, DialogItem::Static, 0, quoted(1000));
        do {
            addItem(alert, DialogItem::Button, int(alert.items.size()), quotedNext() ? quoted() : "OK");
            if (option("default")) alert.defaultItem = alert.items.back().number;
        } while (quotedNext()); // any other word is told as a mistake
        if (alert.kind == DialogTemplate::Dialog)
            alert.kind = alert.items.size() > 2 ? DialogTemplate::Caution : DialogTemplate::Stop;
    }
    void progress() {
        DialogTemplate &dialog = add(store.dialogs, integer());
        addItem(dialog, DialogItem::Static, 0, quoted());
        addItem(dialog, DialogItem::Progress, 2, {});
        addItem(dialog, DialogItem::Static, option("percent") ? 4 : 3, {}); // how much is done
        addItem(dialog, DialogItem::Button, 1, "Annulla");
    }
    static void addItem(DialogTemplate &dialog, DialogItem::Kind kind, int number, const QString &text) {
        DialogItem item;
        item.kind = kind;
        item.number = number;
        item.text = text;
        dialog.items.push_back(item);
    }
    void menu() {
        MenuTemplate &menu = add(store.menus, integer());
        menu.title = quoted();
        menu.designs = option("design");
        entry = [this, &menu] {
            MenuEntry item;
            if (!option("-")) {
                item.number = integer();
                item.text = quoted();
                if (option("opens")) item.submenu = integer();
                item.hidden = option("hidden");
                item.designs = option("design");
                for (const MenuEntry &other : menu.items)
                    if (other.number == item.number) wrong("this item number is taken");
            }
            menu.items.push_back(item);
        };
    }
    void accelerators() {
        auto &table = add(store.accelerators, word());
        entry = [this, &table] {
            const std::string keys = key();
            const int menu = integer(), item = integer();
            table.push_back({keys, menu, item});
        };
    }
    void cursor() {
        QPoint &spot = add(store.cursors, integer());
        spot.rx() = integer();
        spot.ry() = integer();
    }
};

} // namespace

void Store::read(const QString &name, const QString &contents) {
    Reader reader(*this, name.toStdString());
    for (const QString &line : contents.split('\n'))
        reader.line(line);
}

void Store::checkReferences() {
    const auto need = [&](bool there, const std::string &what, int id, const std::string &user) {
        if (!there)
            mistakes.push_back(user + " names " + what + " " + std::to_string(id) + ", which is missing");
    };
    for (const auto &[number, menu] : menus)
        for (const MenuEntry &item : menu.items) {
            if (item.submenu)
                need(menus.count(item.submenu), "menu", item.submenu, "menu " + std::to_string(number));
        }
    std::function<void(const std::vector<DialogItem> &, const std::string &)> check =
        [&](const std::vector<DialogItem> &items, const std::string &user) {
            for (const DialogItem &item : items) {
                if (item.picture) need(!GetPicture(item.picture).isNull(), "picture", item.picture, user);
                check(item.items, user);
            }
        };
    for (const auto &[number, dialog] : dialogs)
        check(dialog.items, "dialog " + std::to_string(number));
    const auto hasItem = [&](int menu, int number) {
        const auto &items = menus[menu].items;
        return std::any_of(items.begin(), items.end(),
                           [&](const MenuEntry &i) { return i.number == number; });
    };
    for (const auto &[table, keys] : accelerators)
        for (const Accelerator &key : keys)
            need(hasItem(key.menu, key.item), "menu item", key.menu * 256 + key.item,
                 "accelerators " + table);
    for (const auto &[id, spot] : cursors)
        need(QFile::exists(QString(":/resources/cursors/%1.svg").arg(id)), "cursor picture", id, "a cursor");
}

const Store &Store::get() {
    static const Store store = [] {
        Store s;
        const QDir folder(":/resources");
        for (const QString &name : folder.entryList({"*.txt"})) {
            QFile file(folder.filePath(name));
            if (file.open(QFile::ReadOnly)) s.read(name, QString::fromUtf8(file.readAll()));
        }
        return s;
    }();
    return store;
}

} // namespace resources

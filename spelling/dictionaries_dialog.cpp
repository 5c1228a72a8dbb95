#include "platform/proofing/proofing.h"
#include "spelling/messages.h"
#include "spelling/settings.h"
#include "spelling/spelling.h"

#include <QApplication>
#include <QComboBox>
#include <QFile>
#include <QFileInfo>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

namespace {

enum Outcome {
    Nothing = 0,
    Main = 1,
    User = 2,
    Thesaurus = 3,
    Hyphenation = 4,
    NoUser = 6,
    EditUser = 10,
    EditHyphenation = 11
};

struct Kind {
    int code, text;
    const char *extension;
};
constexpr Kind allKinds[] = {
    {Main, 5120, "mpr"}, {User, 5121, "upr"}, {Thesaurus, 5122, "mth"}, {Hyphenation, 5123, "chy"}};

// The system's open dialog, whose file types are the kinds of dictionary, with buttons for the one installed.
class DictionariesDialog : public QFileDialog {
public:
    // `paths` are those of the four kinds; a null one is not offered.
    DictionariesDialog(QWidget *owner, const std::vector<Kind> &kinds, char *const (&paths)[4])
        : QFileDialog(owner, textOf(5609)), kinds_(kinds), paths_(paths) {
        setObjectName("INSTALLDLG");
        prepareFileDialog(*this);
        setFileMode(AnyFile);
        setAcceptMode(AcceptOpen);
        QStringList filters;
        for (const Kind &kind : kinds_)
            filters += QString("%1 (*.%2)").arg(textOf(kind.text), kind.extension);
        setNameFilters(filters);
        build();
        connect(this, &QFileDialog::filterSelected, this, [this] { showKind(); });
        if (auto *types = findChild<QComboBox *>("fileTypeCombo"))
            connect(types, &QComboBox::currentIndexChanged, this, [this] { showKind(); });

        QString start = !installed(User).isEmpty() ? installed(User) : installed(Main);
        start = findFile(start); // a name alone may be that of a file in the shared folder
        setDirectory(start.isEmpty() ? sharedFolder() : QFileInfo(start).absolutePath());
        if (!installed(User).isEmpty() && kinds_.size() > 1) selectNameFilter(filters[1]);
        showKind();
        resize(fontMetrics().averageCharWidth() * 100, fontMetrics().height() * 28);
    }

    Outcome outcome = Nothing;
    QString chosen;

protected:
    void accept() override {
        QString path = typed();
        if (path.isEmpty() || name_->text().trimmed().isEmpty()) return;
        if (QFileInfo(path).isDir()) {
            QFileDialog::accept(); // opens it
            return;
        }
        QString target = QFileInfo(path).symLinkTarget();
        choose(target.isEmpty() ? path : target);
    }

private:
    QString installed(int code) const {
        return paths_[code - 1] ? QFile::decodeName(paths_[code - 1]) : QString();
    }

    const Kind &kind() const {
        qsizetype index = nameFilters().indexOf(selectedNameFilter());
        return kinds_[size_t(std::clamp<qsizetype>(index, 0, qsizetype(kinds_.size()) - 1))];
    }

    QPushButton *button(const char *item, const char *text) {
        auto *made = new QPushButton(text);
        made->setObjectName(item);
        made->setAutoDefault(false);
        return made;
    }

    void build() {
        name_ = findChild<QLineEdit *>("fileNameEdit");
        modify_ = button("1001", "Mo&difica...");
        none_ = button("1024", "Ne&ssuno");
        new_ = button("1025", "Nuo&vo");
        installed_ = new QLabel;
        installed_->setTextFormat(Qt::PlainText);
        installed_->setObjectName("1092");
        auto *row = new QHBoxLayout;
        row->addWidget(installed_, 1);
        for (QPushButton *item : {modify_, none_, new_})
            row->addWidget(item);
        auto *grid = static_cast<QGridLayout *>(layout());
        int last = grid->rowCount();
        grid->addWidget(new QLabel("Dizionario installato:"), last, 0);
        grid->addLayout(row, last, 1, 1, grid->columnCount() - 1);

        connect(name_, &QLineEdit::textChanged, this, [this] { showButtons(); });
        connect(modify_, &QPushButton::clicked, this, [this] { modify(); });
        connect(none_, &QPushButton::clicked, this, [this] { end(NoUser, {}); });
        connect(new_, &QPushButton::clicked, this, [this] { prepareNew(); });
    }

    void showKind() {
        setDefaultSuffix(kind().extension);
        QString path = installed(kind().code);
        int room = fontMetrics().averageCharWidth() * 45;
        installed_->setText(path.isEmpty() ? textOf(5608)
                                           : fontMetrics().elidedText(path, Qt::ElideMiddle, room));
        installed_->setToolTip(path);
        showButtons();
    }

    void showButtons() {
        int code = kind().code;
        bool present = !installed(code).isEmpty();
        modify_->setEnabled(present && (code == User || code == Hyphenation));
        none_->setEnabled(present && code == User);
        new_->setEnabled(code == User && !name_->text().trimmed().isEmpty());
    }

    void end(Outcome result, const QString &path) {
        outcome = result;
        chosen = path;
        done(Accepted);
    }

    void modify() {
        if (installed(Main).isEmpty())
            SP_ErrorBox(this, 5427);
        else
            end(kind().code == User ? EditUser : EditHyphenation, installed(kind().code));
    }

    // As a user dictionary, a file of another kind would be overwritten with words.
    bool isOtherKind(const QString &path) const {
        return QFileInfo(path).suffix().toLower() != kind().extension;
    }

    // The path in the name field. A new user dictionary gets its ending also behind a name with points.
    QString typed() const {
        const QString path = selectedFiles().value(0), ending = QFileInfo(path).suffix().toLower();
        const bool isNamed =
            std::ranges::any_of(allKinds, [&](auto &each) { return ending == each.extension; });
        if (path.isEmpty() || kind().code != User || isNamed || QFileInfo::exists(path)) return path;
        return path + '.' + kind().extension;
    }

    // The file is made, or an old one emptied, when the user confirms the dialog.
    void prepareNew() {
        QString path = typed();
        if (path.isEmpty() || QFileInfo(path).isDir() || isOtherKind(path)) {
            SP_ErrorBox(this, 5419);
            return;
        }
        QByteArray name = QFileInfo(path).fileName().toUtf8();
        if (!QFileInfo::exists(path) || SP_AskReplaceFile(name.constData())) {
            newPath_ = path;
            QFileInfo file(path);
            name_->setText(file.path() == directory().path() ? file.fileName() : path);
        }
    }

    void choose(const QString &path) {
        bool exists = QFileInfo::exists(path), make = kind().code == User && (path == newPath_ || !exists);
        int error = 0;
        if (QFile::encodeName(path).size() >= SPPathSize)
            error = 5431;
        else if (kind().code == User && installed(Main).isEmpty())
            error = 5427;
        else if (kind().code <= User && isOtherKind(path))
            error = kind().code == User ? 5419 : 5211;
        else if (!make && !exists)
            error = 5205;
        else if (make && !writeWords(path, {}))
            error = 5408;
        if (error)
            SP_ErrorBox(this, int16_t(error));
        else
            end(Outcome(kind().code), path);
    }

    std::vector<Kind> kinds_;
    char *const (&paths_)[4];
    QString newPath_;
    QLineEdit *name_ = nullptr;
    QPushButton *modify_ = nullptr, *none_ = nullptr, *new_ = nullptr;
    QLabel *installed_ = nullptr;
};

} // namespace

int16_t SP_SelectDictionaries(char *mainPath, char *userPath, char *thesaurusPath, char *hyphenationPath,
                              void *, void *, uint8_t spellerOpen, void *, int16_t kindSet) {
    useItalianTexts();
    char *const paths[4] = {mainPath, userPath, thesaurusPath, hyphenationPath};
    std::vector<Kind> kinds;
    for (const Kind &kind : allKinds)
        if ((kindSet & (1 << (kind.code - 1))) && paths[kind.code - 1]) kinds.push_back(kind);
    if (kinds.empty()) return Nothing;

    DictionariesDialog dialog(QApplication::activeWindow(), kinds, paths);
    if (dialog.exec() != QDialog::Accepted) return Nothing;
    int target = dialog.outcome == NoUser || dialog.outcome == EditUser ? User
                 : dialog.outcome == EditHyphenation                    ? Hyphenation
                                                                        : dialog.outcome;
    copyPath(dialog.chosen, paths[target - 1], SPPathSize);
    if (spellerOpen && (dialog.outcome == Main || target == User)) {
        uint8_t mainOpen = 1, userOpen = 1;
        SP_UnloadSpell(&mainOpen, &userOpen);
        SP_LoadSpell(mainPath, userPath, 0, 0, &mainOpen, &userOpen, nullptr);
    }
    return dialog.outcome;
}

int16_t SP_InstallDictionaries(char *mainPath, char *userPath, int16_t *, int16_t *, uint8_t spellerOpen,
                               void *) {
    return SP_SelectDictionaries(mainPath, userPath, nullptr, nullptr, nullptr, nullptr, spellerOpen, nullptr,
                                 3);
}

int16_t SP_InstallDictionariesEx(char *mainPath, char *userPath, char *thesaurusPath, char *hyphenationPath,
                                 int16_t *, int16_t *, uint8_t spellerOpen, void *) {
    return SP_SelectDictionaries(mainPath, userPath, thesaurusPath, hyphenationPath, nullptr, nullptr,
                                 spellerOpen, nullptr, 15);
}

int16_t SP_InstallDictionariesExEx(char *mainPath, char *userPath, char *thesaurusPath, char *hyphenationPath,
                                   int16_t *, int16_t *, uint8_t spellerOpen, void *, int16_t kinds) {
    return SP_SelectDictionaries(mainPath, userPath, thesaurusPath, hyphenationPath, nullptr, nullptr,
                                 spellerOpen, nullptr, kinds);
}

int16_t SP_InstallDictionariesFull(char *mainPath, char *userPath, int16_t *, int16_t *, uint8_t spellerOpen,
                                   void *) {
    switch (SP_InstallDictionaries(mainPath, userPath, nullptr, nullptr, spellerOpen, nullptr)) {
    case NoUser:
        return 1;
    case EditUser: {
        uint8_t mainOpen = 1, userOpen = 1;
        SP_EditUserDictionary(mainPath, userPath, 0, 0, &mainOpen, &userOpen, !spellerOpen, nullptr);
        return 0;
    }
    default:
        return 0;
    }
}

void UpdateRegistryForDictionary() {}

#include "platform/proofing/proofing.h"

#include "platform/profile/profile.h"

#include <QFile>
#include <QFileInfo>
#include <QStringDecoder>
#include <hunspell/hunspell.hxx>

namespace {

bool isLetter(QChar c) {
    return (c.isLetter() && c != u'ª' && c != u'º') || c.isMark();
}
bool isApostrophe(QChar c) {
    return c == u'\'' || c == u'’' || c == u'‘';
}
bool isVowel(QChar c) {
    return QStringView(u"aeiouAEIOU").contains(c);
}

// The word with the characters around it that `belongs` accepts, within reason.
template <class Test> QString runAround(const QString &text, qsizetype start, qsizetype end, Test belongs) {
    constexpr qsizetype reach = 200;
    qsizetype first = std::max<qsizetype>(0, start - reach), last = std::min(text.size(), end + reach);
    while (start > first && belongs(text[start - 1]))
        --start;
    while (end < last && belongs(text[end]))
        ++end;
    return text.mid(start, end - start);
}

// A web address, a mail address or a path of another system.
bool inAddress(const QString &text, qsizetype start, qsizetype end) {
    QString run = runAround(text, start, end, [](QChar c) {
        return isLetter(c) || c.isDigit() || QStringView(u"@-_\\.:/~%*$[]?!").contains(c);
    });
    return run.startsWith("www.", Qt::CaseInsensitive) || run.contains(u'@') || run.contains("://") ||
           run.contains(":\\");
}

QString findFile(const QString &name, const QString &beside) {
    for (const QString &folder :
         {beside, QString("/usr/share/hunspell"), QString("/usr/share/myspell/dicts")}) {
        QFileInfo file(name.startsWith('/') ? name : folder + '/' + name);
        if (!name.isEmpty() && file.isFile() && file.isReadable()) return file.filePath();
    }
    return {};
}

} // namespace

Proofing::~Proofing() = default;

std::unique_ptr<Proofing> Proofing::open(const QString &mainDictionary) {
    Profile names(mainDictionary);
    QString folder = QFileInfo(mainDictionary).absolutePath();
    QString affixes = findFile(names.text("Dizionario", "Affissi", {}), folder);
    QString words = findFile(names.text("Dizionario", "Parole", {}), folder);
    std::unique_ptr<Proofing> proofing(new Proofing);
    proofing->affixFile_ = QFile::encodeName(affixes).toStdString();
    proofing->wordFile_ = QFile::encodeName(words).toStdString();
    if (affixes.isEmpty() || words.isEmpty() || !proofing->load()) return nullptr;

    // The dictionary knows "dell'acqua" by its prefixes; those that end in an apostrophe may also stand
    // alone.
    QFile file(affixes);
    if (!file.open(QIODevice::ReadOnly)) return nullptr;
    for (const QByteArray &line : file.readAll().split('\n')) {
        QList<QByteArray> fields = line.simplified().split(' ');
        if (fields.size() >= 4 && fields[0] == "PFX" && fields[3].endsWith('\''))
            proofing->elisions_ += QString::fromUtf8(fields[3]).toLower();
    }
    return proofing;
}

bool Proofing::load() {
    hunspell_ = std::make_unique<Hunspell>(affixFile_.c_str(), wordFile_.c_str());
    hasLearnt_ = false;
    return hunspell_->get_dict_encoding() == "UTF-8";
}

bool Proofing::accepts(const QString &word) const {
    QString plain = plainApostrophes(word);
    return ignored.contains(plain) || hunspell_->spell(plain.toStdString());
}

bool Proofing::isElision(const QString &part) const {
    return elisions_.contains(part.toLower() + '\'') || accepts(part + '\'') || accepts(part);
}

// Whether an apostrophe behind the word stands for an accent, as in "citta'", and does not end a quotation.
bool Proofing::lacksAccent(const QString &word) const {
    return !accented(word).isEmpty();
}

QStringList Proofing::accented(const QString &word) const {
    QStringList known;
    if (word.isEmpty() || !isVowel(word.back())) return known;
    for (char16_t accent : {0x300, 0x301}) // grave, acute
        if (QString text = (word + QChar(accent)).normalized(QString::NormalizationForm_C); accepts(text))
            known += text;
    return known;
}

// A word that is unknown as a whole may be made of known ones; else its first unknown part is found.
Proofing::Finding Proofing::findInWord(const QString &word, bool accented) const {
    if ((accented && isElision(word)) || accepts(word)) return {};
    for (qsizetype start = 0, end = 0; start < word.size(); start = end + 1) {
        end = start;
        while (end < word.size() && isLetter(word[end]))
            ++end;
        QString part = word.mid(start, end - start);
        bool elided = end < word.size() && isApostrophe(word[end]);
        if (elided ? isElision(part) : accepts(part)) continue;
        QString rest = word.mid(start); // "Dov'e'" is one word, for "Dov'è"
        return {start, accented && lacksAccent(rest) ? rest.size() + 1 : part.size(), 0};
    }
    return {};
}

Proofing::Finding Proofing::find(const QString &text) const {
    long passed = 0;
    auto letterAt = [&](qsizetype i) { return i < text.size() && isLetter(text[i]); };
    for (qsizetype start = 0, end = 0; start < text.size(); start = end) {
        end = start + 1;
        if (!isLetter(text[start])) continue;
        while (letterAt(end) ||
               (end < text.size() && (isApostrophe(text[end]) || text[end] == u'-') && letterAt(end + 1)))
            ++end;
        // After an opening quote it closes the quotation.
        bool accented =
            end < text.size() && isApostrophe(text[end]) && !(start > 0 && isApostrophe(text[start - 1]));
        const bool code =
            (start > 0 && text[start - 1].isDigit()) || (end < text.size() && text[end].isDigit());
        Finding found = code ? Finding{} : findInWord(text.mid(start, end - start), accented);
        // Learnt words may hold digits and full stops: "MP3", "s.r.l."
        if (found.length && !inAddress(text, start, end) && !accepts(runAround(text, start, end, [](QChar c) {
                return isLetter(c) || c.isDigit() || c == u'.';
            })))
            return {start + found.start, found.length, passed};
        ++passed;
    }
    return {0, 0, passed};
}

QStringList Proofing::suggestions(const QString &word) const {
    QString plain = plainApostrophes(word);
    // Without its apostrophe the word is nearest to the accented one, which Hunspell misses in capitals.
    QStringList words;
    if (plain.size() > 1 && plain.endsWith('\'') && isVowel(plain[plain.size() - 2])) {
        plain.chop(1);
        words = accented(plain);
    }
    for (const std::string &suggestion : hunspell_->suggest(plain.toStdString()))
        if (QString text = QString::fromStdString(suggestion); text != word && !words.contains(text))
            words += text;
    return words;
}

void Proofing::learnOnly(const QStringList &words) {
    if (hasLearnt_) load(); // Hunspell would also forget a word of its own when told to forget a learnt one
    for (const QString &word : words)
        learn(word);
}

void Proofing::learn(const QString &word) {
    hunspell_->add(plainApostrophes(word).toStdString());
    hasLearnt_ = true;
}

QString plainApostrophes(QString text) {
    for (QChar &c : text)
        if (isApostrophe(c)) c = u'\'';
    return text;
}

WordFile readWords(const QString &path, QStringList &words) {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) return WordFile::Unreadable;
    QByteArray bytes = file.readAll();
    if (file.error() != QFile::NoError) return WordFile::Unreadable;
    QStringDecoder decoder(QStringDecoder::Utf8); // drops a byte order mark
    QString text = decoder(bytes);
    if (decoder.hasError()) return WordFile::Damaged;
    QStringList read;
    for (QStringView line : QStringView(text).split(u'\n')) {
        QString word = line.trimmed().toString();
        for (QChar c : word)
            if (c < u' ') return WordFile::Damaged;
        if (!word.isEmpty()) read += word;
    }
    words = read;
    return WordFile::Good;
}

bool writeWords(const QString &path, const QStringList &words) {
    QByteArray bytes = words.join('\n').toUtf8();
    if (!bytes.isEmpty()) bytes += '\n';
    return replaceFile(path, bytes);
}

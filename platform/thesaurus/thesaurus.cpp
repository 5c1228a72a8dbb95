#include "platform/thesaurus/thesaurus.h"

#include "platform/profile/profile.h"

#include <QFile>
#include <QFileInfo>
#include <algorithm>
#include <mythes.hxx>

namespace {

QString findFile(const QString &name, const QString &beside) {
    for (const QString &folder : {beside, QString("/usr/share/mythes")}) {
        QFileInfo file(name.startsWith('/') ? name : folder + '/' + name);
        if (!name.isEmpty() && file.isFile() && file.isReadable()) return file.filePath();
    }
    return {};
}

// "(s.m. Cibo a base di agnello)" and "(s.m.)" are both "s.m.".
QString kindOf(const QString &definition) {
    return definition.section(' ', 0, 0).remove('(').remove(')');
}

} // namespace

Thesaurus::~Thesaurus() = default;

std::unique_ptr<Thesaurus> Thesaurus::open(const QString &path) {
    Profile names(path);
    QString folder = QFileInfo(path).absolutePath();
    QString index = findFile(names.text("Thesaurus", "Indice", {}), folder);
    QString data = findFile(names.text("Thesaurus", "Dati", {}), folder);
    QFile file(index);
    if (index.isEmpty() || data.isEmpty() || !file.open(QIODevice::ReadOnly)) return nullptr;

    std::unique_ptr<Thesaurus> thesaurus(new Thesaurus);
    for (const QByteArray &line : file.readAll().split('\n'))
        if (qsizetype bar = line.indexOf('|'); bar > 0) thesaurus->entries_ += line.left(bar);
    if (thesaurus->entries_.isEmpty()) return nullptr;
    std::sort(thesaurus->entries_.begin(), thesaurus->entries_.end());
    thesaurus->data_ =
        std::make_unique<MyThes>(QFile::encodeName(index).constData(), QFile::encodeName(data).constData());
    return thesaurus;
}

std::vector<Thesaurus::Meaning> Thesaurus::find(const QString &word) const {
    std::vector<Meaning> meanings;
    for (const QString &form : {word, word.toLower()}) {
        QByteArray bytes = form.toUtf8();
        mentry *entries = nullptr;
        int count = data_->Lookup(bytes.constData(), int(bytes.size()), &entries);
        for (int i = 0; i < count; ++i) {
            Meaning meaning{kindOf(QString::fromUtf8(entries[i].defn)), {}};
            for (int k = 0; k < entries[i].count; ++k)
                meaning.words += QString::fromUtf8(entries[i].psyns[k]);
            if (!meaning.words.isEmpty()) meanings.push_back(meaning);
        }
        data_->CleanUpAfterLookup(&entries, count);
        if (!meanings.empty()) break;
    }
    return meanings;
}

QStringList Thesaurus::near(const QString &word, int count) const {
    auto place = std::lower_bound(entries_.begin(), entries_.end(), word.toLower().toUtf8());
    qsizetype last = std::max<qsizetype>(0, entries_.size() - count);
    qsizetype first = std::clamp<qsizetype>(place - entries_.begin() - count / 2, 0, last);
    QStringList words;
    for (const QByteArray &entry : entries_.mid(first, count))
        words += QString::fromUtf8(entry);
    return words;
}

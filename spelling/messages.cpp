#include "spelling/messages.h"

#include "platform/profile/profile.h"
#include "spelling/spelling.h"

#include <QApplication>
#include <QHeaderView>
#include <QLibraryInfo>
#include <QTranslator>
#include <QTreeView>
#include <cstdio>
#include <cstring>
#include <map>

namespace {

// Engine and word codes up to 100 are numbers from 5200 on.
const std::map<int, const char *> texts = {
    {5020, "Impossibile trovare il Thesaurus."},
    {5021, "Parola non trovata. Parole vicine:"},
    {5022, "Ricerca in corso..."},
    {5023, "Seleziona il Thesaurus"},
    {5120, "Dizionario principale"},
    {5121, "Dizionario utente"},
    {5122, "Thesaurus"},
    {5123, "Hyphenation"},
    {5126, "User Directory"},
    {5135, "vraddon.clr"},
    {5201, "Errore interno del controllo ortografico - SPL01."},
    {5202, "Il Dizionario utente è già in uso."},
    {5203, "Il Dizionario utente è vuoto."},
    {5204, "Impossibile scrivere nel file."},
    {5205, "Impossibile trovare il file."},
    {5206, "Numero del Dizionario utente non valido."},
    {5207, "Errore interno del controllo ortografico - SPL07"},
    {5208, "Parola non trovata nel file del dizionario"},
    {5209, "Errore interno del controllo ortografico - SPL09."},
    {5210, "Errore interno del controllo ortografico- SPL10."},
    {5211, "Dizionario principale non valido."},
    {5212, "Dizionario utente non valido"},
    {5213, "Il file del Dizionario utente è troppo grande."},
    {5214, "Il Dizionario utente è per sola lettura."},
    {5217, "Errore del controllo ortografico - SPL17."},
    {5218, "Errore del controllo ortografico - SPL18."},
    {5219, "Errore del controllo ortografico - SPL19."},
    {5220, "Errore del controllo ortografico - SPL20."},
    {5221, "Errore del controllo ortografico - SPL21."},
    {5222, "Errore del controllo ortografico - SPL22."},
    {5224, "Parola troppo lunga per il Dizionario utente."},
    {5225, "Impossibile aggiungere la parola al dizionario: carattere illegale."},
    {5226, "L'immissione contiene più di una parola."},
    {5228, "Parola troppo corta per il Dizionario utente."},
    {5300, "Errore fatale: impossibile trovare Speller."},
    {5305, "Trova la directory Varelo"},
    {5306, "Errore Varelo"},
    {5307, "Crea il file"},
    {5400, "Si è verificato un errore."},
    {5401, "Impossibile aprire il file del Dizionario principale."},
    {5402, "Impossibile aprire il file del Dizionario utente."},
    {5403, "Memoria insufficiente per caricare il dizionario."},
    {5404, "Impossibile caricare la tabella caratteri"},
    {5405, "Impossibile aprire il file d'importazione."},
    {5406, "Impossibile aprire il file d'esportazione."},
    {5407, "Il controllo ortografico è usato da un'altra applicazione."},
    {5408, "Impossibile creare il Dizionario utente."},
    {5409, "Il Dizionario utente è stato modificato. Vuoi davvero annullare?"},
    {5410, "Conferma Annulla"},
    {5411, "La parola è già nel dizionario."},
    {5412, "Impossibile creare il file VARELO.INI. Controlla il disco rigido per verificare lo spazio "
           "disponibile."},
    {5413,
     "Impossibile trovare la directory Varelo. Dovrai eseguire una nuova installazione o modificare il file "
     "WIN.INI."},
    {5414, "Parola non trovata nel Dizionario utente."},
    {5415, "Errore di scrittura nel file di esportazione."},
    {5416, "Errore di scrittura nel file di esportazione. Spazio su disco insufficiente."},
    {5417, "Errore di scrittura nel Dizionario utente. Spazio su disco esaurito."},
    {5418, "Questo file di testo non è valido."},
    {5419, "Inserisci un nome di file valido per il Dizionario utente."},
    {5420, "Importazione completata."},
    {5421, "Importa"},
    {5422, "Esportazione completata."},
    {5423, "Esporta"},
    {5425, "Il dizionario è già stato installato."},
    {5426, "Dizionario utente non valido"},
    {5427, "Prima selezionare il dizionario"},
    {5430, "Importazione interrotta."},
    {5431, "Il percorso del file è troppo lungo."},
    {5500, "&Sostituisci"},
    {5501, "&Esci"},
    {5502, "S&uccessiva"},
    {5503, "&File di testo >>"},
    {5504, "&File di testo <<"},
    {5505, "Con&testo >>"},
    {5506, "Con&testo <<"},
    {5550, "Controllo ortografico terminato"},
    {5600, "Parola incerta"},
    {5601, "Ortografia corretta"},
    {5602, "Ortografia..."},
    {5603, "%ld Ripetizione"},
    {5604, "%ld Ripetizioni"},
    {5605, "%ld parola incerta"},
    {5606, "%ld parole incerte"},
    {5607, "..."},
    {5608, "<Nessuno>"},
    {5609, "Seleziona i dizionari"},
    {5610, "%1 %2"},
};

const std::map<int, const char *> messages = {
    {1, "Il nome di questo file è %s."},
    {10, "%1 richiede una nuova versione di %2.  Reinstalla il software %1.."},
    {21, "%1 richiede la modalità di protezione."},
    {22, "%1 richiede Windows 3.0 o superiore."},
    {23, "Impossibile trovare il file VRPROOF.DLL."},
    {24, "%1 Questo file già esiste. Vuoi sostituire il file corrente?"},
};

QString find(const std::map<int, const char *> &table, int number) {
    auto found = table.find(number);
    return found == table.end() ? QString() : QString::fromUtf8(found->second);
}

// One pass, so that a "%2" inside an argument stays as it is.
QString fill(const QString &text, const char *const (&arguments)[3]) {
    QString filled;
    for (qsizetype i = 0; i < text.size(); ++i) {
        int argument = text[i] == u'%' && i + 1 < text.size() ? text[i + 1].unicode() - u'1' : -1;
        if (argument >= 0 && argument < 3 && arguments[argument]) {
            filled += fromWindowsText(arguments[argument]);
            ++i;
        } else {
            filled += text[i];
        }
    }
    return filled;
}

constexpr int informationStyle = 64, yesNoStyle = 4;

int32_t messageWith(void *module, int16_t message, const char *first, const char *second, int32_t style) {
    VareloMessageBlock block{module, message, 0, {first, second, nullptr}, nullptr, style};
    return VareloMessage(&block);
}

std::map<std::pair<void *, int16_t>, intptr_t> properties;

} // namespace

QString textOf(int number) {
    return find(texts, number);
}

void useItalianTexts() {
    static QTranslator italian;
    bool done = QCoreApplication::translate("QPlatformTheme", "Cancel") != QLatin1String("Cancel");
    if (!done && QCoreApplication::instance() &&
        italian.load("qtbase_it", QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
        QCoreApplication::installTranslator(&italian);
}

QMessageBox::StandardButton showMessage(QWidget *owner, const QString &text, const QString &caption,
                                        QMessageBox::Icon icon, QMessageBox::StandardButtons buttons) {
    if (!qobject_cast<QApplication *>(QCoreApplication::instance())) {
        fprintf(stderr, "%s: %s\n", qPrintable(caption), qPrintable(text));
        return buttons & QMessageBox::No ? QMessageBox::No : QMessageBox::Ok;
    }
    useItalianTexts();
    QMessageBox box(icon, caption, text, buttons, owner ? owner : QApplication::activeWindow());
    box.setTextFormat(Qt::PlainText);
    if (buttons & QMessageBox::No) box.setDefaultButton(QMessageBox::No);
    return QMessageBox::StandardButton(box.exec());
}

void prepareFileDialog(QFileDialog &dialog) {
    dialog.setOption(QFileDialog::DontUseNativeDialog);
    if (auto *files = dialog.findChild<QTreeView *>("treeView")) {
        files->header()->setSectionResizeMode(QHeaderView::ResizeToContents);
        files->header()->setSectionResizeMode(0, QHeaderView::Stretch);
        files->setColumnHidden(2, true); // the type: all are alike
    }
}

QString askOpenFile(QWidget *owner, const QString &title, const QString &folder, const QString &filters) {
    QFileDialog dialog(owner, title, folder, filters);
    prepareFileDialog(dialog);
    dialog.setFileMode(QFileDialog::ExistingFile);
    return dialog.exec() == QDialog::Accepted ? dialog.selectedFiles().value(0) : QString();
}

int32_t SP_ErrorBox(void *owner, int16_t code) {
    QString text = textOf(code > 0 && code <= 100 ? 5200 + code : code);
    showMessage(static_cast<QWidget *>(owner), text.isEmpty() ? textOf(5400) : text, textOf(5306),
                QMessageBox::Critical);
    return 1;
}

int32_t VareloMessage(const VareloMessageBlock *block) {
    QString text = find(messages, block->message);
    if (text.isEmpty()) return 0;
    const auto &arguments = block->arguments;
    if (!arguments[0] && !arguments[1] && !arguments[2]) {
        SP_ErrorBox(nullptr, block->message);
        return 1;
    }
    QString caption = textOf(block->captionString).left(44);
    if (caption.isEmpty() && block->caption && strlen(block->caption) < 45)
        caption = fromWindowsText(block->caption);
    if (caption.isEmpty()) caption = textOf(5306);
    bool information = (block->style & 0x70) == informationStyle,
         question = (block->style & 0xF) == yesNoStyle;
    auto button = showMessage(nullptr, fill(text, arguments), caption,
                              information ? QMessageBox::Information : QMessageBox::Critical,
                              question ? QMessageBox::Yes | QMessageBox::No
                                       : QMessageBox::StandardButtons(QMessageBox::Ok));
    return button == QMessageBox::Yes ? 6 : button == QMessageBox::No ? 7 : 1;
}

int32_t VareloError1(void *module, int16_t message, const char *argument) {
    return messageWith(module, message, argument, nullptr, 16);
}
int32_t VareloError2(void *module, int16_t message, const char *argument, const char *second) {
    return messageWith(module, message, argument, second, 16);
}
int32_t VareloMessage1(void *module, int16_t message, const char *argument) {
    return messageWith(module, message, argument, nullptr, informationStyle);
}
int32_t VareloMessage2(void *module, int16_t message, const char *argument, const char *second) {
    return messageWith(module, message, argument, second, informationStyle);
}

int32_t SP_AskReplaceFile(const char *name) {
    QByteArray capitals = toWindowsText(QString::fromUtf8(name).toUpper());
    VareloMessageBlock block{
        nullptr, 24, 5307, {capitals.constData(), nullptr, nullptr}, nullptr, informationStyle | yesNoStyle};
    return VareloMessage(&block) == 6;
}

void LoadVareloString(void *, int16_t number, char *buffer, int32_t size) {
    if (size > 0) qstrncpy(buffer, toWindowsText(textOf(number)).constData(), size_t(size));
}

int32_t CSetProp(void *owner, int16_t key, intptr_t value) {
    properties[{owner, key}] = value;
    return 1;
}

intptr_t CGetProp(void *owner, int16_t key) {
    auto found = properties.find({owner, key});
    return found == properties.end() ? 0 : found->second;
}

intptr_t CRemoveProp(void *owner, int16_t key) {
    intptr_t value = CGetProp(owner, key);
    properties.erase({owner, key});
    return value;
}

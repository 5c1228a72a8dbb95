#include "catalogue/pictures/pictures.h"
#include "catalogue/windows/windows.h"
#include "platform/forms/forms.h"

#include <QApplication>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QPointer>
#include <QTextBrowser>
#include <QToolButton>
#include <QWidget>

static void useHelp() {
    Q_INIT_RESOURCE(help);
}

namespace catalogue {

namespace {

struct Topic {
    int context; // the numbers that the settings may give
    const char *window, *page;
};
const Topic topics[] = {
    {1, "frmMain", "finestra"},          {2, "frmGrid", "finestra"},          {10, "frmRacLib", "schede"},
    {11, "frmRacRiv", "schede"},         {12, "frmRacAud", "schede"},         {13, "frmRacVid", "schede"},
    {14, "frmRacCom", "schede"},         {15, "frmRacMed", "schede"},         {16, "frmRacOgg", "schede"},
    {17, "frmRacPer", "schede"},         {20, "frmSub", "sottoraccolte"},     {21, "frmTab", "voci"},
    {22, "frmCalendario", "schede"},     {30, "frmTrova", "trova"},           {31, "frmFiltro", "filtro"},
    {32, "frmOrdina", "ordina"},         {40, "frmGruppi", "gruppi"},         {41, "frmGrafico", "gruppi"},
    {42, "frmInfoAcc", "multiraccolta"}, {43, "frmReport", "stampe"},         {44, "frmAnteprima", "stampe"},
    {50, "frmExport", "scambio"},        {60, "frmManArc", "archivi"},        {61, "frmManArcCfg", "archivi"},
    {62, "frmSceltaDir", "archivi"},     {63, "frmCopieSicurezza", "copie"},  {64, "frmRecupero", "recupero"},
    {65, "frmAskPassword", "codice"},    {70, "frmConfig", "configurazione"}, {71, "frmSin", "finestra"},
    {72, "frmSysInfo", "finestra"},
};

QString pageOf(const QString &topic) {
    for (const Topic &known : topics)
        if (topic == known.window || topic == QString::number(known.context)) return known.page;
    return {};
}

// The innermost widget that has a topic decides.
QString pageFor(const QWidget *widget) {
    for (; widget; widget = widget->parentWidget()) {
        const QVariant context = widget->property("helpContext");
        const QString page = pageOf(context.isValid() ? context.toString() : widget->objectName());
        if (!page.isEmpty()) return page;
    }
    return "indice";
}

class Help : public QWidget {
public:
    explicit Help(QWidget *owner) : QWidget(owner, Qt::Window) {
        setObjectName("frmGuida");
        setWindowTitle("Guida in linea");
        setWindowIcon(picture("help"));
        setAttribute(Qt::WA_DeleteOnClose);
        resize(QSize(720, 600).boundedTo(forms::roomOnScreen(this)));
        text_ = new QTextBrowser;
        text_->setObjectName("txtGuida");
        text_->setSearchPaths({":/help"});
        text_->setOpenExternalLinks(false);
        text_->document()->setDocumentMargin(12);
        auto *bar = new QHBoxLayout;
        bar->addWidget(button("first", "Indice", [this] { show("indice"); }));
        bar->addWidget(button("previous", "Indietro", [this] { text_->backward(); }));
        bar->addWidget(button("next", "Avanti", [this] { text_->forward(); }));
        bar->addStretch();
        bar->addWidget(button("exit", "Chiudi", [this] { close(); }));
        auto *column = new QVBoxLayout(this);
        column->addLayout(bar);
        column->addWidget(text_);
    }
    void show(const QString &page) {
        text_->setSource(QUrl("qrc:/help/" + page + ".html"));
        QWidget::show();
        raise();
        activateWindow();
    }

protected:
    void keyPressEvent(QKeyEvent *event) override {
        event->key() == Qt::Key_Escape ? void(close()) : QWidget::keyPressEvent(event);
    }

private:
    template <typename Action>
    QToolButton *button(const char *icon, const QString &text, const Action &action) {
        auto *button = new QToolButton;
        button->setObjectName("cmd" + text);
        button->setIcon(picture(icon));
        button->setText(text);
        button->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
        connect(button, &QToolButton::clicked, this, action);
        return button;
    }
    QTextBrowser *text_;
};

void open(const QString &page) {
    static QPointer<Help> window;
    // Beside a modal window only its own children can be used.
    QWidget *owner = QApplication::activeModalWidget();
    if (window && owner && owner != window->parentWidget()) delete window;
    if (!window) window = new Help(owner);
    window->show(page);
}

class F1 : public QObject {
public:
    using QObject::QObject;

protected:
    bool eventFilter(QObject *object, QEvent *event) override {
        if (event->type() != QEvent::KeyPress || !object->isWidgetType()) return false;
        if (static_cast<QKeyEvent *>(event)->key() != Qt::Key_F1) return false;
        auto *widget = static_cast<QWidget *>(object);
        if (widget->isWindow() && widget->focusWidget()) widget = widget->focusWidget();
        open(pageFor(widget));
        return true;
    }
};

} // namespace

void AttivaGuida() {
    useHelp();
    qApp->installEventFilter(new F1(qApp));
}

} // namespace catalogue

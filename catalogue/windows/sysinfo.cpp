#include "catalogue/windows/windows.h"
#include "platform/forms/forms.h"
#include "platform/profile/profile.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QFile>
#include <QFileInfo>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>
#include <QScreen>
#include <QSysInfo>

namespace catalogue {

namespace {

QString firstLine(const QString &path, const QByteArray &beginning = {}) {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) return {};
    for (QByteArray line = file.readLine(); !line.isEmpty(); line = file.readLine())
        if (line.startsWith(beginning)) return QString::fromUtf8(line).trimmed();
    return {};
}

QString processor() {
    const QString name = firstLine("/proc/cpuinfo", "model name").section(':', 1).trimmed();
    return name.isEmpty() ? "Non riconosciuto!" : name;
}

QString sinceStart() {
    const qint64 seconds = qRound64(firstLine("/proc/uptime").section(' ', 0, 0).toDouble());
    return QString("%1h %2m %3s").arg(seconds / 3600).arg(seconds / 60 % 60).arg(seconds % 60);
}

struct Value {
    QString caption, text;
};

QGroupBox *frame(const QString &title, const QList<Value> &values) {
    auto *frame = new QGroupBox(title);
    auto *column = new QVBoxLayout(frame);
    for (const Value &value : values) {
        auto *box = new QLabel(value.text);
        box->setTextFormat(Qt::PlainText);
        box->setObjectName("lbl" + value.caption.section(' ', 0, 0));
        box->setTextInteractionFlags(Qt::TextSelectableByMouse);
        box->setWordWrap(true);
        box->setMinimumWidth(260);
        box->setStyleSheet("background: #c0ffc0; color: #0000c0; border: 1px solid #606060; padding: 2px");
        column->addWidget(new QLabel(value.caption));
        column->addWidget(box);
    }
    column->addStretch();
    return frame;
}

} // namespace

void MostraSysInfo(QWidget *owner) {
    forms::Dialog window("frmSysInfo", "Informazioni di sistema", owner);
    const QSize screen = window.screen()->availableSize();
    const QFileInfo program(QCoreApplication::applicationFilePath());
    auto *close = new QPushButton("Esci");
    close->setObjectName("cmdEsci");
    close->setDefault(true);
    QObject::connect(close, &QPushButton::clicked, &window, &QDialog::accept);
    auto *grid = new QGridLayout(&window);
    grid->addWidget(frame(" Sistema ", {{"Sistema operativo", QSysInfo::prettyProductName() + ", " +
                                                                  QSysInfo::kernelType() + ' ' +
                                                                  QSysInfo::kernelVersion()},
                                        {"Processore", processor()},
                                        {"Sistema avviato da", sinceStart()},
                                        {"Dimensioni utili dello schermo",
                                         QString("%1x%2 pixel").arg(screen.width()).arg(screen.height())}}),
                    0, 0);
    grid->addWidget(
        frame(" Applicazione ", {{"Nome file", program.completeBaseName()},
                                 {"Versione", QCoreApplication::applicationVersion()},
                                 {"Data del file", program.lastModified().toString("dd-MM-yyyy HH:mm:ss")},
                                 {"Path", programFolder()}}),
        0, 1);
    grid->addWidget(close, 1, 1, Qt::AlignRight);
    grid->setSizeConstraint(QLayout::SetFixedSize);
    window.showModal();
}

} // namespace catalogue

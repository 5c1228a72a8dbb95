#include "catalogue/archives/recovery.h"

#include "catalogue/core/util.h"

namespace catalogue {

void MostraRecupero(const archive::Error &error, const QString &path) {
    iMessaggio(QStringLiteral("Errore nr.%1:%2 durante apertura %3")
                   .arg(QString::number(error.number), error.description, path),
               0);
}

} // namespace catalogue

#include "app/ui/controls/folder_dialog.h"

#include <QFileDialog>
#include <QPromise>
#include <memory>

namespace quillomar::app {

QFuture<QString> select_directory(QWidget* above, const QString& start) {
    auto promise = std::make_shared<QPromise<QString>>();
    promise->start();
    auto* const dialog = new QFileDialog(above->window(), {}, start.isEmpty() ? QDir::homePath() : start);
    dialog->setObjectName("folder-dialog");
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->setFileMode(QFileDialog::Directory);
    dialog->setOption(QFileDialog::ShowDirsOnly);
    QObject::connect(dialog, &QDialog::finished, dialog, [promise, dialog](int result) {
        promise->addResult(result == QDialog::Accepted ? dialog->selectedFiles().value(0) : QString());
        promise->finish();
    });
    dialog->open();
    return promise->future();
}

}  // namespace quillomar::app

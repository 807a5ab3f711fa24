#include "app/ui/controls/folder_dialog.h"

#include <QApplication>
#include <QFileDialog>
#include <QLibraryInfo>
#include <QPromise>
#include <QTranslator>
#include <memory>

#include "app/core/common/localized_text.h"

namespace quillomar::app {
namespace {

/// Loads Qt's translations, because the dialog is part of Qt.
void load_qt_translations() {
    static QTranslator translator;
    const QString folder = QLibraryInfo::path(QLibraryInfo::TranslationsPath);
    if (translator.isEmpty() && translator.load(QLocale(language_code()), "qtbase", "_", folder))
        QApplication::installTranslator(&translator);
}

}  // namespace

QFuture<QString> select_directory(QWidget* above, const LocalizedText& purpose, const QString& start) {
    load_qt_translations();
    auto promise = std::make_shared<QPromise<QString>>();
    promise->start();
    auto* const dialog =
        new QFileDialog(above->window(), purpose.to_string(), start.isEmpty() ? QDir::homePath() : start);
    dialog->setObjectName("folder-dialog");
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->setFileMode(QFileDialog::Directory);
    dialog->setOption(QFileDialog::ShowDirsOnly);
    QObject::connect(dialog, &QDialog::finished, dialog, [promise, dialog](int result) {
        promise->addResult(result == QDialog::Accepted ? dialog->selectedFiles().value(0) : QString());
        promise->finish();
    });
    QObject::connect(above, &QObject::destroyed, dialog, &QDialog::reject);  // the result is no longer needed
    dialog->open();
    return promise->future();
}

}  // namespace quillomar::app

#include "app/core/common/background_process.h"

#include "base/open_file_limit.h"

namespace quillomar::app {

QProcess* new_background_process() {
    // This owner is never deleted, because deleting a QProcess kills its program.
    static QObject& owner = *new QObject;
    auto* const process = new QProcess(&owner);
    QObject::connect(process, &QProcess::finished, process, &QObject::deleteLater);
    process->setChildProcessModifier([] { base::restore_open_file_limit(); });
    return process;
}

}  // namespace quillomar::app

#pragma once

#include <QFuture>
#include <QString>

namespace quillomar::app {

/// Opens a web address in the person's browser; false when there is none that takes it.
QFuture<bool> open_external_url(const QString& url);

}  // namespace quillomar::app

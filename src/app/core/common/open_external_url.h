#pragma once

#include <QFuture>
#include <QString>

namespace quillomar::app {

/// Opens a web address in the user's browser. Returns false if that fails.
QFuture<bool> open_external_url(const QString& url);

}  // namespace quillomar::app

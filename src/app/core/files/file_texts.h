#pragma once

#include <QString>
#include <optional>

#include "app/core/common/localized_text.h"
#include "client/bridge/connect_records.h"

/// Texts of the file panel.
namespace quillomar::app {

namespace bridge = client::bridge;

/// Returns the message for an error of the client library. Never contains the library's own message, unless
/// it comes from the operating system.
LocalizedText file_error_text(const std::optional<bridge::ConnectErrorInfo>& error);
/// Returns a size such as "1.5 KB".
QString format_file_size(std::int64_t bytes);
/// Returns the local time, such as "2027-01-31 08:05", or "-" if the time is unknown.
QString format_file_time(std::int64_t seconds);

}  // namespace quillomar::app

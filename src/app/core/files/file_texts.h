#pragma once

#include <QString>
#include <optional>

#include "client/bridge/connect_records.h"

/// How files and their troubles are told. All texts about remote files are in simplified Chinese.
namespace quillomar::app {

namespace bridge = client::bridge;

QString file_error_text(const std::optional<bridge::ConnectErrorInfo>& error);
/// "1.5 KB"
QString format_file_size(std::int64_t bytes);
/// "2027-01-31 08:05", by the clock here; "-" when it isn't known.
QString format_file_time(std::int64_t seconds);

}  // namespace quillomar::app

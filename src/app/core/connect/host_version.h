#pragma once

#include <QDate>
#include <QString>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "app/core/common/localized_text.h"

/// Warnings about hosts that are too old for this app. The client library rejects them, or connects and
/// reports their version.
namespace quillomar::app {

struct HostVersionVerdict {
    std::string reported;  ///< empty if the host hasn't reported its version
    std::string required;
    bool refused = false;
    bool operator==(const HostVersionVerdict&) const = default;
};
/// Returns the latest verdict on this host in the library's diagnostic events since `since_us`.
std::optional<HostVersionVerdict> parse_host_version_verdict(std::string_view diagnostics,
                                                             const QString& host, std::uint64_t since_us);

/// Returns the message for the user. Without a verdict, it contains only the oldest version that this app
/// supports.
LocalizedText host_version_too_old_text(const std::optional<HostVersionVerdict>& verdict);

/// Limits warnings to one per host and day.
class HostVersionWarnings {
 public:
    /// Returns false if the host has already been marked on that day.
    bool mark_host_version_warned(const QString& host, QDate today);

 private:
    std::map<QString, QDate> warned_;
};

}  // namespace quillomar::app

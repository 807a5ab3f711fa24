#pragma once

#include <QDate>
#include <QString>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "app/core/common/words.h"

/// A host that is too old for this app: the client library refuses it, or connects and tells so.
namespace quillomar::app {

struct HostVersionVerdict {
    std::string reported;  ///< empty when the host didn't say
    std::string required;
    bool refused = false;
    bool operator==(const HostVersionVerdict&) const = default;
};
/// The newest verdict on this host in the library's diagnostics, from that time on.
std::optional<HostVersionVerdict> parse_host_version_verdict(std::string_view diagnostics,
                                                             const QString& host, std::uint64_t since_us);

/// Without a verdict it names no version, and the oldest one that this app takes.
Words host_version_too_old_text(const std::optional<HostVersionVerdict>& verdict);

/// Each host is warned about once a day, until the app ends.
class HostVersionWarnings {
 public:
    /// False when it has been said on that day.
    bool mark_host_version_warned(const QString& host, QDate today);

 private:
    std::map<QString, QDate> warned_;
};

}  // namespace quillomar::app

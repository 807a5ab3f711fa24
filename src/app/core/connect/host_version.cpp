#include "app/core/connect/host_version.h"

#include "app/core/common/connect_diagnostics.h"

namespace quillomar::app {
namespace {

constexpr Text kTooOld{u"The remote host's Quillomar is too old (%1). Upgrade it to %2 or later.",
                       u"远程主机的 Quillomar 版本过旧（%1）。请升级到 %2 或更高版本。",
                       u"遠端主機的 Quillomar 版本過舊（%1）。請升級到 %2 或更新版本。"};
constexpr Text kTooOldUnknown{
    u"The remote host's Quillomar is too old (version unknown). Upgrade it to %1 or later.",
    u"远程主机的 Quillomar 版本过旧（版本未知）。请升级到 %1 或更高版本。",
    u"遠端主機的 Quillomar 版本過舊（版本不明）。請升級到 %1 或更新版本。"};

constexpr std::string_view kOldestHost = "4.1.28";

}  // namespace

std::optional<HostVersionVerdict> parse_host_version_verdict(std::string_view diagnostics,
                                                             const QString& host, std::uint64_t since_us) {
    auto entries = diagnostics_since(diagnostics, since_us);
    if (!entries) return std::nullopt;
    DiagnosticsEntry* newest = nullptr;
    for (DiagnosticsEntry& entry : *entries) {
        const bool is_of_host =
            entry.event == "host_version_verdict" &&
            host.compare(QString::fromStdString(entry.fields["host_id"]), Qt::CaseInsensitive) == 0;
        if (is_of_host && (!newest || entry.timestamp_us >= newest->timestamp_us)) newest = &entry;
    }
    if (!newest) return std::nullopt;
    const std::string& decision = newest->fields["decision"];
    const std::string& required = newest->fields["required"];
    if ((decision != "warn" && decision != "refuse") || required.empty()) return std::nullopt;
    return HostVersionVerdict{newest->fields["reported"], required, decision == "refuse"};
}

LocalizedText host_version_too_old_text(const std::optional<HostVersionVerdict>& verdict) {
    const QString required = QString::fromStdString(verdict ? verdict->required : std::string(kOldestHost));
    if (!verdict || verdict->reported.empty()) return {kTooOldUnknown, {required}};
    return {kTooOld, {QString::fromStdString(verdict->reported), required}};
}

bool HostVersionWarnings::mark_host_version_warned(const QString& host, QDate today) {
    return std::exchange(warned_[host.toLower()], today) != today;
}

}  // namespace quillomar::app

#pragma once

#include <QStringList>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/json_record.h"

/// Files in which the host daemon reports its status.
namespace quillomar::app {

std::filesystem::path host_key_path();
std::filesystem::path host_status_path();
std::filesystem::path host_error_log_path();

struct HostPopStatus {
    std::string region;
    bool relay_live = false;
    std::optional<std::int64_t> last_echo_at_ms = {};
    JSON_RECORD(HostPopStatus, region, relay_live, last_echo_at_ms)
};
struct HostTrustStatus {
    bool verified = false;
    std::int64_t epoch = 0;
    std::int64_t controllers = 0;
    JSON_RECORD(HostTrustStatus, verified, epoch, controllers)
};
/// Times are milliseconds since the Unix epoch.
struct HostRuntimeStatus {
    std::int64_t schema_version = 0;
    std::int64_t pid = 0;
    std::int64_t started_at_ms = 0;
    std::int64_t written_at_ms = 0;
    std::string host_version;
    std::string bind_addr;
    std::optional<std::string> lan_addr = {};
    std::vector<HostPopStatus> pops;
    HostTrustStatus trust;
    JSON_RECORD(HostRuntimeStatus, schema_version, pid, started_at_ms, written_at_ms, host_version, bind_addr,
                lan_addr, pops, trust)
};

/// Returns std::nullopt if the file doesn't exist, or if this version can't read it.
std::optional<HostRuntimeStatus> read_host_runtime_status(const std::filesystem::path& path);

/// Returns the last lines of a log, up to 200, the oldest first.
QStringList read_helper_log_tail(const std::filesystem::path& path);

}  // namespace quillomar::app

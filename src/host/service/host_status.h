#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/background_writer.h"
#include "base/json_record.h"

namespace quillomar::host {

/// `host_status.json`: the daemon's state, for the app and for users. Fields with or_null() are written as
/// null if they are empty. The app rejects the file if one of them is missing, or if any other field is null.
struct HostStatus {
    struct Pop {
        std::string region;
        bool relay_live;
        std::optional<std::uint64_t> last_echo_at_ms;
        std::uint64_t stale_material_fetches;
        JSON_RECORD(Pop, region, relay_live, or_null(last_echo_at_ms), stale_material_fetches)
    };
    struct Trust {
        bool verified;
        std::uint64_t epoch;
        std::uint64_t controllers;
        std::optional<std::string> refusal;
        std::string enrollment_mode;
        std::optional<std::string> observe_issue;
        JSON_RECORD(Trust, verified, epoch, controllers, refusal, enrollment_mode, observe_issue)
    };
    struct Registration {
        std::string mode = "all_pops";
        std::optional<std::string> selected_pop = {};
        std::optional<std::string> reason = {};
        std::string state = "starting";
        std::optional<std::string> state_reason = {};
        std::optional<std::string> state_detail = {};
        bool diagnostic_off = false;
        JSON_RECORD(Registration, mode, or_null(selected_pop), or_null(reason), state, or_null(state_reason),
                    or_null(state_detail), diagnostic_off)
    };

    std::uint32_t schema_version;
    std::uint32_t pid;
    std::uint64_t started_at_ms;
    std::uint64_t written_at_ms;
    std::string host_version;
    std::string bind_addr;
    std::optional<std::string> lan_addr;
    std::vector<Pop> pops;
    Trust trust;
    Registration registration;
    JSON_RECORD(HostStatus, schema_version, pid, started_at_ms, written_at_ms, host_version, bind_addr,
                or_null(lan_addr), pops, trust, registration)
};

std::optional<std::filesystem::path> host_status_path();

/// Updates the status file, if there is a state folder. Doesn't block on the disk.
class HostStatusFile {
 public:
    /// Logs only the first error.
    void write(HostStatus status);

 private:
    const std::optional<std::filesystem::path> path_ = host_status_path();
    bool warned_ = false;  // used only by the writer's thread
    base::BackgroundWriter writer_;
};

}  // namespace quillomar::host

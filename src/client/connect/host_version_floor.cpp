#include "client/connect/host_version_floor.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/environment.h"
#include "base/file_lock.h"
#include "base/guarded.h"
#include "base/json_record.h"
#include "base/make_leaked.h"
#include "base/stored_file.h"
#include "transport/connection_diagnostics.h"

namespace quillomar::client {
namespace {

namespace fs = std::filesystem;
using protocol::HostVersion;

/// The floor is never lower than this, regardless of the manifest.
constexpr HostVersion kBuiltInFloor{4, 1, 28};

constexpr std::uint32_t kFileVersion = 1;
constexpr std::size_t kMaxFileLen = 1 << 16;

struct HostFloorDisk {
    std::uint32_t version = 0;
    std::optional<std::string> floor;
    std::optional<bool> enforce;
    JSON_RECORD(HostFloorDisk, version, floor, enforce)
};

struct ManifestHostFloorFields {
    std::optional<std::string> latest;
    std::optional<std::string> min_supported_host;
    bool min_supported_host_enforce = false;
    JSON_RECORD(ManifestHostFloorFields, latest, min_supported_host, or_default(min_supported_host_enforce))
};

base::Guarded<HostFloorState>& process_floor_state() {
    static auto& state = base::make_leaked<base::Guarded<HostFloorState>>();
    return state;
}

HostFloorState merged(const HostFloorState& one, const HostFloorState& other) {
    return {std::max(one.floor, other.floor), one.enforce || other.enforce};
}

HostFloorState raise_in_process(const HostFloorState& state) {
    return process_floor_state().change(
        [&](HostFloorState& current) { return current = merged(current, state); });
}

/// Returns the reason why a manifest's floor is invalid, or an empty string if it is valid.
std::string_view invalid_floor_reason(const std::optional<HostVersion>& latest, bool has_floor,
                                      const std::optional<HostVersion>& floor) {
    if (!has_floor) return "enforce_without_floor";
    if (!floor) return "floor_not_canonical";
    if (!latest) return "latest_not_canonical";
    return *floor > *latest ? "floor_above_latest" : "";
}

std::string text_of(const HostFloorState& state) {
    return base::write_json(HostFloorDisk{
        kFileVersion, state.floor ? std::optional(state.floor->text()) : std::nullopt, state.enforce});
}

}  // namespace

HostFloorPolicy current_host_floor_policy() {
    const auto path = host_version_floor_path();
    const HostFloorState state = raise_in_process(path ? load_floor_state_at(*path) : HostFloorState());
    return {state.enforce, std::max(state.floor.value_or(kBuiltInFloor), kBuiltInFloor)};
}

bool observe_host_floor_from_manifest_body(std::string_view body) {
    const auto fields = base::read_json<ManifestHostFloorFields>(body);
    if (!fields) {
        fmt::print(stderr,
                   "[Quillomar][host-floor] IGNORING the manifest host floor: fields did not parse ({})\n",
                   base::printable(fields.error()));
        return false;
    }
    const auto& [latest, floor, enforce] = *fields;
    if (const auto state = observe_manifest_entry(latest.value_or(""), floor, enforce))
        observe_manifest_floor(*state);
    return floor || enforce;
}

std::optional<HostFloorState> observe_manifest_entry(std::string_view latest,
                                                     std::optional<std::string_view> min_supported_host,
                                                     bool enforce) {
    if (!min_supported_host && !enforce) return std::nullopt;
    const auto floor = HostVersion::parse_canonical(min_supported_host.value_or(""));
    const std::string_view fault =
        invalid_floor_reason(HostVersion::parse_canonical(latest), min_supported_host.has_value(), floor);
    if (fault.empty()) return HostFloorState{floor, enforce};
    fmt::print(stderr,
               "[Quillomar][host-floor] IGNORING the manifest host floor ({}): min_supported_host={} "
               "latest={} enforce_dropped={} (the stored floor is unchanged)\n",
               fault, base::debug(min_supported_host), base::debug(latest), enforce);
    transport::diagnostic_event("[00]", "host_floor_manifest_ignored",
                                {{"reason", std::string(fault)},
                                 {"floor", std::string(min_supported_host.value_or(""))},
                                 {"latest", std::string(latest)},
                                 {"enforce_dropped", enforce ? "true" : "false"}});
    return std::nullopt;
}

void observe_manifest_floor(const HostFloorState& state) {
    const HostFloorState raised = raise_in_process(state);
    const auto path = host_version_floor_path();
    if (!path) return;
    if (const auto recorded = record_floor_state_at(*path, raised); !recorded) {
        fmt::print(stderr, "[Quillomar][host-floor] persist failed: {}\n", recorded.error().message());
    }
}

std::optional<fs::path> host_version_floor_path() {
    return base::state_file("QUILLOMAR_HOST_VERSION_FLOOR_PATH", "host_version_floor.json");
}

HostFloorState load_floor_state_at(const fs::path& path) {
    const auto text = base::read_text_file(path, kMaxFileLen);
    if (!text) return {};
    const auto disk = base::read_json<HostFloorDisk>(*text);
    if (!disk || disk->version != kFileVersion) return {};
    return {disk->floor ? HostVersion::parse(*disk->floor) : std::nullopt, disk->enforce.value_or(false)};
}

std::expected<HostFloorState, base::IoError> record_floor_state_at(const fs::path& path,
                                                                   const HostFloorState& state) {
    TRY_DO(base::create_folders(base::folder_of(path)));
    const auto lock = base::FileLock::acquire_to_change(path, 0666);
    if (!lock) {
        return fail(base::IoError::fixed(base::IoErrorKind::Other, "host floor store lock unusable"));
    }
    const HostFloorState stored = load_floor_state_at(path);
    const HostFloorState raised = merged(stored, state);
    std::error_code unknown;
    if (raised == stored && fs::exists(path, unknown)) return raised;
    TRY_DO(base::store_file(path, bytes_of(text_of(raised)), 0666));
    return raised;
}

}  // namespace quillomar::client

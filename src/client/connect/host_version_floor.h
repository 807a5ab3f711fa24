#pragma once

#include <expected>
#include <filesystem>
#include <optional>
#include <string_view>

#include "base/io_error.h"
#include "client/session/host_version_check.h"
#include "protocol/control/host_version.h"

/// The oldest host version that this client accepts. It is published in the update manifest and saved in a
/// file. It is never lowered.
namespace quillomar::client {

struct HostFloorState {
    std::optional<protocol::HostVersion> floor;
    bool enforce = false;  ///< refuse hosts below the floor
    DEBUG_FIELDS(HostFloorState, floor, enforce)
};

/// Returns the current policy, for Session::start_data_plane().
HostFloorPolicy current_host_floor_policy();

/// Raises the floor to the one in an update manifest, even if the rest of the manifest is invalid. Returns
/// true if the manifest contains a floor.
bool observe_host_floor_from_manifest_body(std::string_view body);

/// Returns the floor from a manifest, or std::nullopt if it is missing or invalid.
std::optional<HostFloorState> observe_manifest_entry(std::string_view latest,
                                                     std::optional<std::string_view> min_supported_host,
                                                     bool enforce);
/// Raises the floor in this process and in the file.
void observe_manifest_floor(const HostFloorState& state);

/// Returns std::nullopt if there is no home folder.
std::optional<std::filesystem::path> host_version_floor_path();
/// Returns an empty state if the file is missing or invalid.
HostFloorState load_floor_state_at(const std::filesystem::path& path);
/// Raises the floor in the file to this one, and returns the result.
std::expected<HostFloorState, base::IoError> record_floor_state_at(const std::filesystem::path& path,
                                                                   const HostFloorState& state);

}  // namespace quillomar::client

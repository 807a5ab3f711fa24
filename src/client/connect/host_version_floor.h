#pragma once

#include <expected>
#include <filesystem>
#include <optional>
#include <string_view>

#include "base/io_error.h"
#include "client/live/host_version_check.h"
#include "protocol/control/host_version.h"

/// The oldest host version that this client accepts. It comes with the update manifest, is kept in a file,
/// and only ever rises.
namespace quillomar::client {

struct HostFloorState {
    std::optional<protocol::HostVersion> floor;
    bool enforce = false;  ///< refuse hosts below the floor
    DEBUG_FIELDS(HostFloorState, floor, enforce)
};

/// What Session::start_data_plane() judges the host by now.
HostFloorPolicy current_host_floor_policy();

/// Raises the floor to what an update manifest says, also one that is of no other use. True when it says
/// anything about it.
bool observe_host_floor_from_manifest_body(std::string_view body);

/// What a manifest says about the floor; nothing when it says nothing, or nothing of use.
std::optional<HostFloorState> observe_manifest_entry(std::string_view latest,
                                                     std::optional<std::string_view> min_supported_host,
                                                     bool enforce);
/// Raises the floor of this process and the stored one.
void observe_manifest_floor(const HostFloorState& state);

/// The file, unless there is no home folder.
std::optional<std::filesystem::path> host_version_floor_path();
/// A file that is missing or can't be used holds no floor.
HostFloorState load_floor_state_at(const std::filesystem::path& path);
/// Raises the file's floor to this one and returns what it then holds.
std::expected<HostFloorState, base::IoError> record_floor_state_at(const std::filesystem::path& path,
                                                                   const HostFloorState& state);

}  // namespace quillomar::client

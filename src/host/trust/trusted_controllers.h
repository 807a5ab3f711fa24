#pragma once

#include <expected>
#include <string>
#include <vector>

#include "canonical/trust_snapshot_v4.h"

/// Determines which controllers may connect with their key. Each call reads the stored trust snapshots again,
/// and raises the floors below which snapshots are refused.
namespace quillomar::host {

using canonical::TrustedControllerEntry;
using TrustedControllerSet = std::vector<TrustedControllerEntry>;  ///< if empty, no controller is admitted

/// Returns an error message if a setting is invalid.
std::expected<TrustedControllerSet, std::string> current_trusted_controllers();

}  // namespace quillomar::host

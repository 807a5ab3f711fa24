#pragma once

#include <expected>
#include <string>
#include <vector>

#include "canonical/trust_snapshot_v4.h"

/// Which controllers may connect by their key. The answer is worked out anew from the stored trust snapshots
/// at each call, and each call raises the floors below which no snapshot counts any more.
namespace quillomar::host {

using canonical::TrustedControllerEntry;
using TrustedControllerSet = std::vector<TrustedControllerEntry>;  ///< an empty one admits nobody

/// The error is a text about a setting that can't be read.
std::expected<TrustedControllerSet, std::string> current_trusted_controllers();

}  // namespace quillomar::host

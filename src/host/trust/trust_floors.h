#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "base/bytes.h"
#include "base/io_error.h"
#include "base/result.h"

/// The highest trust state that this host has accepted. A snapshot below a floor is an old one that someone
/// plays back, however well it is signed. Floors only rise; any thread may read and raise them.
namespace quillomar::host {

/// 0 when there is none.
std::uint64_t load_epoch_floor();
/// Reports on standard error when it can't: the snapshot counts all the same.
void persist_epoch_floor(std::uint64_t epoch);

struct AclVersionFloor {
    /// A corrupt one refuses every snapshot until someone repairs or removes the file.
    enum class State { Absent, Present, Corrupt };
    State state = State::Absent;
    std::uint64_t version = 0;
};
AclVersionFloor load_acl_version_floor();
Outcome<std::string> persist_acl_version_floor(std::uint64_t acl_version);

/// Where the newest trust snapshot of version 2, 3 or 4 is kept, as the account service sent it.
std::optional<std::filesystem::path> trust_snapshot_path(int version);

}  // namespace quillomar::host

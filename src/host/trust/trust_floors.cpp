#include "host/trust/trust_floors.h"

#include <fmt/format.h>

#include <mutex>

#include "base/debug_form.h"
#include "base/environment.h"
#include "base/stored_file.h"
#include "base/words.h"

namespace quillomar::host {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t kMaxFloorFileLen = 1024;

std::optional<fs::path> epoch_floor_path() {
    return base::state_file("QUILLOMAR_TRUST_SNAPSHOT_FLOOR_PATH", "trust_snapshot_floor");
}

std::optional<fs::path> acl_version_floor_path() {
    return base::state_file("QUILLOMAR_TRUST_ACL_VERSION_FLOOR_PATH", "trust_acl_version_floor");
}

std::mutex epoch_floor_lock;        // guards the epoch floor's file between reading and writing
std::mutex acl_version_floor_lock;  // the same for that of the ACL version

}  // namespace

std::uint64_t load_epoch_floor() {
    auto path = epoch_floor_path();
    if (!path) return 0;
    auto text = base::read_text_file(*path, kMaxFloorFileLen);
    if (!text) {
        if (text.error().kind() != base::IoErrorKind::NotFound) {
            fmt::print(stderr, "[trust] epoch-floor file {} is unreadable: {}; treating floor as 0\n",
                       path->string(), text.error().message());
        }
        return 0;
    }
    std::string_view digits = base::trim(*text);
    auto floor = base::parse_u64(digits);
    if (!floor) {
        fmt::print(
            stderr,
            "[trust] epoch-floor file {} is corrupt/non-numeric ({}); treating floor as 0 — downgrade window re-opens until the next accepted v2 snapshot re-raises it\n",
            path->string(), base::printable(digits));
    }
    return floor.value_or(0);
}

void persist_epoch_floor(std::uint64_t epoch) {
    std::lock_guard lock(epoch_floor_lock);
    if (load_epoch_floor() >= epoch) return;
    auto path = epoch_floor_path();
    if (!path) {
        fmt::print(
            stderr,
            "[trust] cannot persist epoch floor (no floor path: HOME unset and "
            "QUILLOMAR_TRUST_SNAPSHOT_FLOOR_PATH not set); downgrade floor will NOT survive restart\n");
        return;
    }
    auto written = base::store_file(*path, bytes_of(std::to_string(epoch)), 0666);
    if (!written) {
        fmt::print(stderr,
                   "[trust] FAILED to persist epoch floor={} to {}: {}; downgrade protection is not durable "
                   "until this write succeeds\n",
                   epoch, path->string(), written.error().message());
    }
}

AclVersionFloor load_acl_version_floor() {
    using enum AclVersionFloor::State;
    auto path = acl_version_floor_path();
    if (!path) return {};
    auto text = base::read_text_file(*path, kMaxFloorFileLen);
    if (!text) return {text.error().kind() == base::IoErrorKind::NotFound ? Absent : Corrupt};
    auto version = base::parse_u64(base::trim(*text));
    return version ? AclVersionFloor{Present, *version} : AclVersionFloor{Corrupt};
}

Outcome<std::string> persist_acl_version_floor(std::uint64_t acl_version) {
    std::lock_guard lock(acl_version_floor_lock);
    AclVersionFloor floor = load_acl_version_floor();
    if (floor.state == AclVersionFloor::State::Corrupt)
        return fail(std::string("ACL-version floor exists but is corrupt/unreadable"));
    if (floor.state == AclVersionFloor::State::Present && floor.version >= acl_version) return {};
    auto path = acl_version_floor_path();
    if (!path) return fail(std::string("cannot persist ACL-version floor (HOME unset and no override)"));
    auto written = base::store_file(*path, bytes_of(std::to_string(acl_version)), 0666);
    if (written) return {};
    return fail(fmt::format("failed to persist ACL-version floor={} to {}: {}", acl_version, path->string(),
                            written.error().message()));
}

std::optional<fs::path> trust_snapshot_path(int version) {
    return base::state_file(fmt::format("QUILLOMAR_TRUSTED_CONTROLLERS_V{}_SNAPSHOT_PATH", version).c_str(),
                            fmt::format("trusted_controllers_v{}", version));
}

}  // namespace quillomar::host

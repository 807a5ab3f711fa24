#include "host/trust/trust_floors.h"

#include <fmt/format.h>

#include <mutex>

#include "base/debug_form.h"
#include "base/environment.h"
#include "base/stored_file.h"
#include "base/strings.h"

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

std::mutex epoch_floor_lock, acl_version_floor_lock;  // held while a floor is read and raised

TrustFloor load(const std::optional<fs::path>& path) {
    using enum TrustFloor::State;
    if (!path) return {};
    const auto text = base::read_text_file(*path, kMaxFloorFileLen);
    if (!text) return {text.error().kind() == base::IoErrorKind::NotFound ? Absent : Damaged};
    const auto value = base::parse_u64(base::trim(*text));
    return value ? TrustFloor{Present, *value} : TrustFloor{Damaged};
}

}  // namespace

TrustFloor load_epoch_floor() {
    const auto path = epoch_floor_path();
    const TrustFloor floor = load(path);
    if (floor.damaged()) {
        fmt::print(
            stderr,
            "[trust] epoch-floor file {} is damaged or unreadable; refusing every trust snapshot until "
            "the account service has signed a new one\n",
            path->string());
    }
    return floor;
}

void raise_epoch_floor(std::uint64_t epoch) {
    std::lock_guard lock(epoch_floor_lock);
    const TrustFloor floor = load_epoch_floor();
    if (floor.damaged() || floor.value >= epoch) return;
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

void repair_epoch_floor(std::uint64_t epoch) {
    std::lock_guard lock(epoch_floor_lock);
    const auto path = epoch_floor_path();
    if (!load(path).damaged()) return;
    const auto written = base::store_file(*path, bytes_of(std::to_string(epoch)), 0666);
    fmt::print(stderr, "[trust] epoch-floor file {} was damaged; {}\n", path->string(),
               written ? fmt::format("the floor is now {}", epoch)
                       : "replacing it failed: " + written.error().message());
}

TrustFloor load_acl_version_floor() { return load(acl_version_floor_path()); }

Outcome<std::string> raise_acl_version_floor(std::uint64_t acl_version) {
    std::lock_guard lock(acl_version_floor_lock);
    const TrustFloor floor = load_acl_version_floor();
    if (floor.damaged()) return fail(std::string("ACL-version floor exists but is corrupt/unreadable"));
    if (floor.state == TrustFloor::State::Present && floor.value >= acl_version) return {};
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

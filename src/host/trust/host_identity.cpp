/*
 * Loads or creates the host's key and remembers its id and public key for later enrolment checks.
 * Until a load has succeeded, the getter returns nothing, and a later failed load leaves the
 * earlier values in place.
 */
#include "host/trust/host_identity.h"

#include <fmt/format.h>

#include <mutex>

#include "base/path_absence.h"
#include "base/result.h"

namespace quillomar::host {
namespace {

using transport::DeviceIdentity;

std::mutex loaded_lock;
std::optional<LoadedHostIdentity> loaded;

std::expected<DeviceIdentity, std::string> load_or_create() {
    auto path = DeviceIdentity::default_host_path();
    if (!path) return fail(transport::message(path.error()));
    // If absence can't be determined, this returns the error. Treating that case as absent could
    // replace an existing key.
    TRY(bool absent, base::check_path_absent(*path));
    auto identity = absent ? DeviceIdentity::load_or_generate(*path) : DeviceIdentity::load_settled(*path);
    if (identity) return *std::move(identity);
    if (absent) return fail(transport::message(identity.error()));
    return fail(fmt::format(
        "host key {} exists but could not be loaded: {} (not generating a new key: that would change this "
        "host's id)",
        path->string(), transport::message(identity.error())));
}

}  // namespace

std::expected<DeviceIdentity, std::string> load_host_identity() {
    TRY(DeviceIdentity identity, load_or_create());
    // File access is finished by now, so readers wait only for the assignment. The getter copies
    // under the same lock.
    std::lock_guard lock(loaded_lock);
    loaded = LoadedHostIdentity{identity.device_id, identity.public_key};
    return identity;
}

std::optional<LoadedHostIdentity> loaded_host_identity() {
    std::lock_guard lock(loaded_lock);
    return loaded;
}

}  // namespace quillomar::host

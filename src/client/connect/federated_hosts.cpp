#include "client/connect/federated_hosts.h"

#include <fmt/format.h>

#include "base/environment.h"
#include "base/make_leaked.h"
#include "base/stored_file.h"

namespace quillomar::client {
namespace {

namespace fs = std::filesystem;
using base::IoError;
using base::IoErrorKind;

std::expected<std::string, IoError> read_fed_store(const fs::path& path) {
    auto text = base::read_text_file(path, FedPinFile::kMaxLen);
    if (!text && text.error().kind() == IoErrorKind::FileTooLarge) {
        std::error_code unknown;
        fmt::print(stderr, "fed_expectations: store {} is {} bytes (> {} cap) — ignoring\n", path.string(),
                   fs::file_size(path, unknown), FedPinFile::kMaxLen);
    }
    return text;
}

}  // namespace

std::optional<fs::path> fed_expectation_path() {
    return base::state_file("QUILLOMAR_FED_EXPECTATION_PATH", "fed_expectations.json");
}

FederatedHosts& FederatedHosts::instance() {
    static auto& expectations = base::make_leaked<FederatedHosts>();
    return expectations;
}

std::optional<bool> FederatedHosts::is_federated(const std::string& host_id, const Key& key) {
    reconcile(key);
    return known_.read([&](const Known& known) {
        const auto pin = known.pins.find(host_id);
        return pin == known.pins.end() ? std::nullopt : std::optional(pin->second.federated);
    });
}

void FederatedHosts::record(const std::string& host_id, bool federated, const Key& key) {
    reconcile(key);
    const bool unsaved = known_.change([&](Known& known) {
        const auto [pin, is_new] = known.pins.try_emplace(host_id);
        const bool changed = is_new || (federated && !pin->second.federated);
        pin->second = {pin->second.federated || federated, base::unix_time_us()};
        known.unsaved |= merge_fed_pins(known.pins, {}) || changed;
        return known.unsaved;
    });
    const auto path = fed_expectation_path();
    if (unsaved && key && path) save(*path, *key);
}

void FederatedHosts::reconcile(const Key& key) {
    const auto path = fed_expectation_path();
    if (!path || !key) return;
    std::error_code missing;
    const auto modified = fs::last_write_time(*path, missing);
    const auto size = missing ? 0 : fs::file_size(*path, missing);
    if (missing) return;
    const Stamp stamp{modified, size, *key};
    if (known_.read([&](const Known& known) { return known.stamp == stamp; })) return;
    const auto text = read_fed_store(*path);
    if (!text && text.error().kind() != IoErrorKind::FileTooLarge) return;  // may work the next time
    const auto file = text ? FedPinFile::read(*text, *key) : std::nullopt;
    known_.change([&](Known& known) {
        if (file) merge_fed_pins(known.pins, file->own());
        known.stamp = stamp;
    });
}

void FederatedHosts::save(const fs::path& path, const crypto::Secret32& key) {
    const auto saved = try_to_save(path, key);
    if (saved) return;
    known_.change([](Known& known) { known.unsaved = true; });
    fmt::print(stderr, "fed_expectations: persist failed (kept in-proc, will retry): {}\n",
               saved.error().message());
}

Outcome<IoError> FederatedHosts::try_to_save(const fs::path& path, const crypto::Secret32& key) {
    TRY_DO(base::create_folders(base::folder_of(path)));
    const auto lock = base::FileLock::acquire_to_change(path, 0666);
    if (!lock) {
        return fail(
            IoError::fixed(IoErrorKind::Other,
                           "fed_expectations: could not acquire the store lock; keeping the pin in-proc"));
    }
    auto pins = known_.change([](Known& known) {
        return std::exchange(known.unsaved, false) ? std::optional(known.pins) : std::nullopt;
    });
    if (!pins) return {};  // another thread has saved them

    const auto text = read_fed_store(path);
    const bool missing = !text && text.error().kind() == IoErrorKind::NotFound;
    auto file = text ? FedPinFile::read(*text, key) : std::nullopt;
    if (missing) file.emplace(key);
    if (!file) {
        return fail(IoError::fixed(IoErrorKind::InvalidData,
                                   "fed_expectations: existing store unreadable; refusing to replace it"));
    }
    merge_fed_pins(*pins, file->own());
    TRY_DO(base::store_file(path, bytes_of(file->write(*pins)), 0666));
    return {};
}

}  // namespace quillomar::client

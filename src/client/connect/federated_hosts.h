#pragma once

#include <filesystem>

#include "base/file_lock.h"
#include "base/guarded.h"
#include "client/connect/fed_pins.h"

namespace quillomar::client {

/// Remembers which hosts are in other regions, in this process and in a file that all processes share. A
/// failure never prevents a connection: if the file can't be written, the change is kept in memory and saved
/// together with the next one. Thread-safe.
///
/// Without a key, the file is neither read nor written.
class FederatedHosts {
 public:
    using Key = std::optional<crypto::Secret32>;

    static FederatedHosts& instance();

    /// Returns std::nullopt if the host is unknown.
    std::optional<bool> is_federated(const std::string& host_id, const Key& key);
    void record(const std::string& host_id, bool federated, const Key& key);

 private:
    /// Identifies the version of the file that was read last, and the key that was used.
    struct Stamp {
        std::filesystem::file_time_type modified;
        std::uintmax_t size;
        crypto::Secret32 key;
        bool operator==(const Stamp&) const = default;
    };
    struct Known {
        FedPins pins;
        std::optional<Stamp> stamp;
        bool unsaved = false;
    };

    void reconcile(const Key& key);
    void save(const std::filesystem::path& path, const crypto::Secret32& key);
    Outcome<base::IoError> try_to_save(const std::filesystem::path& path, const crypto::Secret32& key);

    base::Guarded<Known> known_;
};

/// Returns QUILLOMAR_FED_EXPECTATION_PATH, or fed_expectations.json in the state folder.
std::optional<std::filesystem::path> fed_expectation_path();

}  // namespace quillomar::client

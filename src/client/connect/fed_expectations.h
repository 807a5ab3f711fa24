#pragma once

#include <filesystem>

#include "base/file_lock.h"
#include "base/guarded.h"
#include "client/connect/fed_pins.h"

namespace quillomar::client {

/// Remembers the pins of this process, and those of others in a file. Any thread may call it, and no failure
/// ends a connection: a pin that can't be stored is kept here and stored with the next one.
///
/// Without a key nothing is read or stored.
class FedExpectations {
 public:
    using Key = std::optional<crypto::Secret32>;

    static FedExpectations& of_process();

    /// Nothing when the host isn't known.
    std::optional<bool> is_federated(const std::string& host_id, const Key& key);
    void record(const std::string& host_id, bool federated, const Key& key);

 private:
    /// Tells whether the file is still the one that was read, and for whom.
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

/// QUILLOMAR_FED_EXPECTATION_PATH, or fed_expectations.json in the state folder.
std::optional<std::filesystem::path> fed_expectation_path();

}  // namespace quillomar::client

#pragma once

#include <memory>
#include <unordered_map>

#include "base/clock.h"
#include "pop/keyed_hash.h"
#include "protocol/relay/admission_material.h"

namespace quillomar::pop {

/// The admission documents that hosts have sent in advance for their registration, by the host's key and the
/// documents' digest. If the cache is full, the oldest entries are removed.
class AdmissionMaterialCache {
 public:
    using Material = std::shared_ptr<const protocol::AdmissionMaterial>;

    static constexpr Duration kLifetime = 300s;  ///< since the documents were sent or last used
    static constexpr std::size_t kMaxPerHost = 4;
    static constexpr std::size_t kMaxEntries = 2048;
    static constexpr std::size_t kMaxBytes = 32 * 1024 * 1024;

    void insert(const crypto::Ed25519PublicKey& host_key, const crypto::Hash& digest, Material material,
                Instant now);
    /// Returns the documents and extends their lifetime. Returns nullptr if they are missing or retired.
    Material use(const crypto::Ed25519PublicKey& host_key, const crypto::Hash& digest, Instant now);
    /// Marks the documents as missing. Returns false if they were missing already.
    bool retire(const crypto::Ed25519PublicKey& host_key, const crypto::Hash& digest);
    /// Returns true if the host has sent any documents recently, even if they are retired.
    bool knows(const crypto::Ed25519PublicKey& host_key, Instant now) const;

    std::size_t size() const { return entries_.size(); }

 private:
    using Key = std::pair<crypto::Ed25519PublicKey, crypto::Hash>;
    struct KeyHash {
        std::size_t operator()(const Key& key) const noexcept {
            return KeyedHash()(std::pair(text_of(key.first), text_of(key.second)));
        }
    };
    struct Entry {
        Material material;
        Instant used;
        std::size_t bytes;
        bool retired = false;
    };
    using Entries = std::unordered_map<Key, Entry, KeyHash>;

    void erase(Entries::iterator entry);
    /// If `of_host` is nullptr, removes the oldest entry of any host.
    void erase_oldest(const crypto::Ed25519PublicKey* of_host);
    std::size_t count_of(const crypto::Ed25519PublicKey& host_key) const;

    Entries entries_;
    std::size_t bytes_ = 0;
};

}  // namespace quillomar::pop

#pragma once

#include <memory>
#include <unordered_map>

#include "base/clock.h"
#include "pop/keyed_hash.h"
#include "protocol/relay/admission_material.h"

namespace quillomar::pop {

/// What hosts have pushed and will register with, by the host's key and the digest of the material. Whatever
/// comes in finds room: old entries make it.
class AdmissionMaterialCache {
 public:
    using Material = std::shared_ptr<const protocol::AdmissionMaterial>;

    static constexpr Duration kLifetime = 300s;  ///< since it was pushed or last used
    static constexpr std::size_t kMostOfHost = 4;
    static constexpr std::size_t kMost = 2048;
    static constexpr std::size_t kMostBytes = 32 * 1024 * 1024;

    void insert(const crypto::Ed25519PublicKey& host_key, const crypto::Hash& digest, Material material,
                Instant now);
    /// Nothing when it isn't there, or retired. What is found lives on.
    Material use(const crypto::Ed25519PublicKey& host_key, const crypto::Hash& digest, Instant now);
    /// From now on it counts as missing; false when it did already.
    bool retire(const crypto::Ed25519PublicKey& host_key, const crypto::Hash& digest);
    /// Whether the host has pushed anything lately, retired or not.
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
    /// Null keys mean any host.
    void erase_oldest(const crypto::Ed25519PublicKey* of_host);
    std::size_t count_of(const crypto::Ed25519PublicKey& host_key) const;

    Entries entries_;
    std::size_t bytes_ = 0;
};

}  // namespace quillomar::pop

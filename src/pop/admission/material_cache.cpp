#include "pop/admission/material_cache.h"

#include <algorithm>

namespace quillomar::pop {

void AdmissionMaterialCache::insert(const crypto::Ed25519PublicKey& host_key, const crypto::Hash& digest,
                                    Material material, Instant now) {
    for (auto entry = entries_.begin(); entry != entries_.end();) {
        const auto next = std::next(entry);
        if (now - entry->second.used >= kLifetime) erase(entry);
        entry = next;
    }
    if (const auto known = entries_.find({host_key, digest}); known != entries_.end()) erase(known);

    const std::size_t bytes = material->snapshot.size() + material->host_binding.size() +
                              material->snapshot_signer.size() + material->snapshot_signature.size() +
                              material->host_binding_signature.size();
    while (count_of(host_key) >= kMaxPerHost) erase_oldest(&host_key);
    while (!entries_.empty() && (entries_.size() >= kMaxEntries || bytes_ + bytes > kMaxBytes)) {
        erase_oldest(nullptr);
    }
    entries_.emplace(Key(host_key, digest), Entry{std::move(material), now, bytes});
    bytes_ += bytes;
}

AdmissionMaterialCache::Material AdmissionMaterialCache::use(const crypto::Ed25519PublicKey& host_key,
                                                             const crypto::Hash& digest, Instant now) {
    const auto found = entries_.find({host_key, digest});
    if (found == entries_.end()) return nullptr;
    if (now - found->second.used >= kLifetime) {
        erase(found);
        return nullptr;
    }
    if (found->second.retired) return nullptr;
    found->second.used = now;
    return found->second.material;
}

bool AdmissionMaterialCache::retire(const crypto::Ed25519PublicKey& host_key, const crypto::Hash& digest) {
    const auto found = entries_.find({host_key, digest});
    return found != entries_.end() && !std::exchange(found->second.retired, true);
}

bool AdmissionMaterialCache::knows(const crypto::Ed25519PublicKey& host_key, Instant now) const {
    return std::ranges::any_of(entries_, [&](const auto& entry) {
        return entry.first.first == host_key && now - entry.second.used < kLifetime;
    });
}

void AdmissionMaterialCache::erase(Entries::iterator entry) {
    bytes_ -= entry->second.bytes;
    entries_.erase(entry);
}

void AdmissionMaterialCache::erase_oldest(const crypto::Ed25519PublicKey* of_host) {
    auto oldest = entries_.end();
    for (auto entry = entries_.begin(); entry != entries_.end(); ++entry) {
        if (of_host && entry->first.first != *of_host) continue;
        if (oldest == entries_.end() || entry->second.used < oldest->second.used) oldest = entry;
    }
    erase(oldest);
}

std::size_t AdmissionMaterialCache::count_of(const crypto::Ed25519PublicKey& host_key) const {
    return static_cast<std::size_t>(
        std::ranges::count_if(entries_, [&](const auto& entry) { return entry.first.first == host_key; }));
}

}  // namespace quillomar::pop

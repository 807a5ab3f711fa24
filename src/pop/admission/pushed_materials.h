#pragma once

#include "base/guarded.h"
#include "pop/admission/material_cache.h"
#include "pop/admission/push_rate_limiter.h"
#include "pop/admission_port.h"

namespace quillomar::pop {

/// Checks the admission documents that hosts send over TCP, and keeps them until the hosts register over UDP.
/// Thread-safe.
class PushedMaterials final : public MaterialIntake {
 public:
    std::expected<Answer, std::string> receive(const Leg& leg, const protocol::AdmissionMaterialPush& push,
                                               protocol::AdmissionMaterial&& material, Instant now) override;

    /// Returns nullptr if the host must send the documents again.
    AdmissionMaterialCache::Material use(const crypto::Ed25519PublicKey& host_key, const crypto::Hash& digest,
                                         Instant now) {
        return cache_.change([&](auto& cache) { return cache.use(host_key, digest, now); });
    }
    /// Requires that the host sends the documents again. Returns false if that was the case already.
    bool retire(const crypto::Ed25519PublicKey& host_key, const crypto::Hash& digest) {
        return cache_.change([&](auto& cache) { return cache.retire(host_key, digest); });
    }

 private:
    base::Guarded<AdmissionMaterialCache> cache_;
    base::Guarded<PushRateLimiter> limiter_;
};

}  // namespace quillomar::pop

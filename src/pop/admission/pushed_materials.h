#pragma once

#include "base/guarded.h"
#include "pop/admission/material_cache.h"
#include "pop/admission/push_rate_limiter.h"
#include "pop/admission_port.h"

namespace quillomar::pop {

/// Checks the admission material that hosts push over TCP, and keeps it until they register with it over UDP.
/// From any thread.
class PushedMaterials final : public MaterialIntake {
 public:
    std::expected<Answer, std::string> take(const Leg& leg, const protocol::AdmissionMaterialPush& push,
                                            protocol::AdmissionMaterial&& material, Instant now) override;

    /// Nothing when the host has to push it again.
    AdmissionMaterialCache::Material held(const crypto::Ed25519PublicKey& host_key,
                                          const crypto::Hash& digest, Instant now) {
        return cache_.change([&](auto& cache) { return cache.use(host_key, digest, now); });
    }
    /// From now on the host has to; false when it had to already.
    bool retire(const crypto::Ed25519PublicKey& host_key, const crypto::Hash& digest) {
        return cache_.change([&](auto& cache) { return cache.retire(host_key, digest); });
    }

 private:
    base::Guarded<AdmissionMaterialCache> cache_;
    base::Guarded<PushRateLimiter> limiter_;
};

}  // namespace quillomar::pop

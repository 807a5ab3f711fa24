#include "pop/admission/pushed_materials.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/hex.h"
#include "canonical/trust_snapshot_v4.h"
#include "pop/replay_table.h"

namespace quillomar::pop {
namespace {

constexpr std::uint64_t kMaxLifeMs = 120'000;

/// Returns the reason why the push isn't from this host, on this connection and at this time, or an empty
/// string if it is valid.
std::string_view fault_of(const MaterialIntake::Leg& leg, const protocol::AdmissionMaterialPush& push,
                          std::uint64_t now_us) {
    if (push.host_id != leg.host_id) return "push identity does not match the attach it arrived on";
    if (push.host_public_key != leg.host_key)
        return "push key does not match the key this cid registered with";
    if (push.attach_challenge != leg.challenge) return "push is not bound to this connection's challenge";
    const auto [earlier, later] = std::minmax(push.timestamp_us, now_us);
    return later - earlier > protocol::kMessageLifetimeUs ? "push timestamp outside the acceptance window"
                                                          : "";
}

/// Returns an error if the snapshot expires too soon for an admission, otherwise an empty string.
std::string_view expiry_fault(ByteView snapshot, std::uint64_t now_ms) {
    const auto expires_at_ms = canonical::snapshot_expires_at_ms(snapshot);
    if (!expires_at_ms) return "snapshot_expiry_unreadable";
    if (*expires_at_ms <= now_ms + kAdmissionDeadlineMs) return "snapshot_expires_within_admission_deadline";
    return *expires_at_ms > now_ms + kMaxLifeMs ? "snapshot_expiry_implausibly_far" : "";
}

/// Returns the size of the documents in their envelope.
std::size_t envelope_length(const protocol::AdmissionMaterial& material) {
    constexpr std::size_t kFixed = 4 + 60 + 64 + 4 + 64;
    return kFixed + material.snapshot.size() + material.host_binding.size();
}

}  // namespace

std::expected<MaterialIntake::Answer, std::string> PushedMaterials::receive(
    const Leg& leg, const protocol::AdmissionMaterialPush& push, protocol::AdmissionMaterial&& material,
    Instant now) {
    if (const auto fault = fault_of(leg, push, base::unix_time_us()); !fault.empty())
        return fail(std::string(fault));

    const std::string digest = base::to_hex(push.material_digest);
    const bool known = cache_.read([&](const auto& cache) { return cache.knows(leg.host_key, now); });
    const std::string_view kind = known ? "Refresh" : "Recovery";
    const auto refusal =
        limiter_.change([&](auto& limiter) { return limiter.admit(leg.host_key, !known, now); });
    if (refusal) {
        return Answer{false, fmt::format("refused {} kind={} drained={}B digest={}", base::debug(*refusal),
                                         kind, envelope_length(material), digest)};
    }
    if (!crypto::default_suite().ed25519_verify(leg.host_key, admission_material_push_preimage(push),
                                                push.signature)) {
        return fail(std::string("push signature does not verify"));
    }
    const crypto::Hash actual = protocol::admission_material_record(material);
    if (actual != push.material_digest) {
        return fail(fmt::format("body digest {} does not match the signed header digest {}",
                                base::to_hex(actual), digest));
    }
    if (const auto fault = expiry_fault(material.snapshot, base::unix_time_ms()); !fault.empty())
        return Answer{false, fmt::format("refused {} digest={}", fault, digest)};

    auto kept = std::make_shared<const protocol::AdmissionMaterial>(std::move(material));
    cache_.change([&](auto& cache) { cache.insert(leg.host_key, actual, std::move(kept), now); });
    return Answer{true, known ? "" : fmt::format("cached kind={} digest={}", kind, digest)};
}

}  // namespace quillomar::pop

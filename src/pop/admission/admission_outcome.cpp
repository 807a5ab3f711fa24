#include "pop/admission/admission_outcome.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/hex.h"
#include "canonical/cbor_decoder.h"
#include "canonical/cbor_encoder.h"
#include "canonical/map_entries.h"
#include "canonical/signed_message.h"

namespace quillomar::pop {
namespace {

constexpr std::string_view kPath = "/internal/v1/host-admission-outcomes";
constexpr std::string_view kRequestSchema = "ZQ-host-admission-outcome-request-v1";
constexpr std::string_view kSchema = "ZQ-host-admission-outcome-v1";  // also the domain of the signature

constexpr std::uint64_t kMaxValidityMs = 60'000;
constexpr std::uint64_t kMaxAheadMs = 5'000;
constexpr std::uint64_t kLatestMs = (std::uint64_t{1} << 63) - 1;

struct OutcomeEnvelope {
    std::string domain;
    std::string canonical_body_hex;
    std::string signature_hex;
    JSON_RECORD(OutcomeEnvelope, domain, canonical_body_hex, signature_hex)
};

/// The signed part of an outcome.
struct OutcomeBody {
    std::string host_id;
    std::string pop_region;
    Bytes request_nonce;
    std::optional<std::string> denial;  ///< reason class of a denial; std::nullopt if the host is admitted
    std::uint64_t issued_at_ms;
    std::uint64_t expires_at_ms;
};

AdmissionOutcome unsettled(std::string reason) { return {AdmissionClass::Unsettled, std::move(reason), 0}; }

std::optional<OutcomeBody> parse_outcome(ByteView bytes) {
    const auto document = canonical::decode_canonical_limited(bytes);
    if (!document) return std::nullopt;
    const auto fields = canonical::as_map_entries(*document);
    if (!fields) return std::nullopt;
    const std::string* schema = fields->text_field("schema");
    const Bytes* nonce = fields->bytes_field("request_nonce");
    const std::string* verdict = fields->text_field("verdict");
    const std::string* host_id = fields->text_field("host_id");
    const std::string* pop_region = fields->text_field("pop_region");
    const auto issued = fields->uint_field("issued_at_ms"), expires = fields->uint_field("expires_at_ms");
    if (!schema || *schema != kSchema || !nonce || nonce->size() != 32 || !verdict || !host_id ||
        !pop_region || !issued || *issued > kLatestMs || !expires || *expires > kLatestMs) {
        return std::nullopt;
    }
    OutcomeBody outcome{*host_id, *pop_region, *nonce, std::nullopt, *issued, *expires};
    if (*verdict == "admitted") return fields->field("reason_class") ? std::nullopt : std::optional(outcome);

    constexpr std::array<std::string_view, 4> kReasons = {"unenrolled", "revoked", "stale", "mismatch"};
    const std::string* reason = fields->text_field("reason_class");
    if (*verdict != "denied_definitive" || !reason || std::ranges::find(kReasons, *reason) == kReasons.end())
        return std::nullopt;
    outcome.denial = *reason;
    return outcome;
}

/// Returns the reason why a signed outcome doesn't answer this request, or has expired. Returns an empty
/// string if it is valid.
std::string_view fault_of(const OutcomeBody& outcome, const AdmissionOutcomeRequest& request,
                          std::uint64_t now_ms) {
    if (!std::ranges::equal(outcome.request_nonce, request.request_nonce)) return "nonce";
    if (outcome.host_id != request.host_id) return "host";
    if (outcome.pop_region != request.pop_region) return "region";
    if (outcome.issued_at_ms >= outcome.expires_at_ms) return "window_inverted";
    if (outcome.expires_at_ms - outcome.issued_at_ms > kMaxValidityMs) return "window_too_long";
    if (now_ms + kMaxAheadMs < outcome.issued_at_ms) return "not_yet_valid";
    return now_ms >= outcome.expires_at_ms ? "stale" : "";
}

}  // namespace

Bytes AdmissionOutcomeRequest::encode() const {
    return canonical::encode_canonical(canonical::ZqCborValue::Map{{"schema", kRequestSchema},
                                                                   {"host_id", host_id},
                                                                   {"pop_region", pop_region},
                                                                   {"request_nonce", request_nonce}})
        .value();  // all keys are different
}

AdmissionOutcome request_admission_outcome(TrustReader& reader,
                                           std::span<const crypto::Ed25519PublicKey> outcome_keys,
                                           const AdmissionOutcomeRequest& request,
                                           const std::stop_token& stop) {
    if (outcome_keys.empty()) return unsettled("no_outcome_pubkeys_configured");
    const auto reply = reader.post_cbor(kPath, request.encode(), stop);
    if (!reply) return unsettled(fmt::format("transport:{}", reply.error().name()));
    const auto envelope = base::read_json<OutcomeEnvelope>(reply->body);
    if (!reply->ok() || !envelope || envelope->domain != kSchema) return unsettled("response_malformed");
    const auto body = base::from_hex(envelope->canonical_body_hex);
    const auto signature_bytes = base::from_hex(envelope->signature_hex);
    crypto::Signature signature;
    if (!body || !signature_bytes || signature_bytes->size() != signature.size())
        return unsettled("response_malformed");
    std::ranges::copy(*signature_bytes, signature.begin());
    return verify_admission_outcome(*body, signature, outcome_keys, request, base::unix_time_ms());
}

AdmissionOutcome verify_admission_outcome(ByteView body, const crypto::Signature& signature,
                                          std::span<const crypto::Ed25519PublicKey> outcome_keys,
                                          const AdmissionOutcomeRequest& request, std::uint64_t now_ms) {
    const auto outcome = parse_outcome(body);
    if (!outcome) return unsettled("unverified:malformed");
    if (!canonical::find_signer(outcome_keys, kSchema, body, signature))
        return unsettled("unverified:signature");
    const std::string_view fault = fault_of(*outcome, request, now_ms);
    if (!fault.empty()) return unsettled(fmt::format("unverified:{}", fault));
    if (outcome->denial) return {AdmissionClass::Denied, "denied:" + *outcome->denial, 0};
    return {AdmissionClass::Admitted, "admitted", outcome->expires_at_ms};
}

}  // namespace quillomar::pop

/*
 * Decides whether this host holds a current binding signed by one of the account's keys, and keeps
 * that binding on disk. A status request collects the configured keys, the loaded identity and the
 * account number, then reads the stored binding and verifies it again, so no earlier verdict is
 * reused. The host identity must have been loaded in this process first, otherwise the status is a
 * refusal. Replies from the account service and stored files share one decoder, and decoding alone
 * proves nothing about the signature.
 */
#include "host/trust/enrollment.h"

#include <algorithm>
#include <limits>

#include "base/base64.h"
#include "base/clock.h"
#include "base/environment.h"
#include "base/strings.h"
#include "canonical/host_enrollment_binding.h"
#include "canonical/signed_message.h"
#include "host/service/account_service.h"
#include "host/trust/controller_keys.h"
#include "host/trust/signed_files.h"
#include "host/trust/trust_floors.h"

namespace quillomar::host {

/// The enrolment binding as it is stored.
struct StoredBinding {
    std::string schema;
    std::string body_b64;
    std::string signature_b64;
    std::uint64_t fetched_at_ms;
    JSON_RECORD(StoredBinding, schema, body_b64, signature_b64, fetched_at_ms)
};

namespace {

// Identifies the wrapper file, not the signed body, whose schema is
// `HostEnrollmentBinding::kSchema`.
constexpr std::string_view kFileSchema = "ZQ-host-enrollment-binding-v1-file";
constexpr std::uint64_t kMaxIssuedAheadMs = 300'000;
constexpr std::uint64_t kMaxAgeMs = 86'400'000;

// The codes are views and outlive the status that carries them, as in enrollment_refusal(), so
// pass string literals only.
auto refuse(std::string_view reason) { return fail(reason); }

std::optional<std::filesystem::path> enrollment_binding_path() {
    return base::state_file("QUILLOMAR_HOST_ENROLLMENT_BINDING_PATH", "host_enrollment_binding_v1");
}

// Limits `b` to the room left above `a`, so the sum stops at the maximum. A wrapped sum would be a
// small number, and a far-off `issued_at_ms` would then look expired at once.
std::uint64_t saturating_sum(std::uint64_t a, std::uint64_t b) {
    return a + std::min(b, std::numeric_limits<std::uint64_t>::max() - a);
}

}  // namespace

TrustBindingMode trust_binding_mode() {
    const auto mode = base::trimmed_environment("QUILLOMAR_HOST_TRUST_BINDING_MODE");
    // Only "observe" selects the lenient mode. An unset variable or a misspelt value such as
    // "observed" means Enforce.
    return base::equals_any_ignoring_case(mode.value_or(""), {"observe"}) ? TrustBindingMode::Observe
                                                                          : TrustBindingMode::Enforce;
}

std::optional<std::string_view> enrollment_refusal() {
    // Returns before the status is computed, so in observe mode even unreadable keys don't block
    // controllers.
    if (trust_binding_mode() == TrustBindingMode::Observe) return std::nullopt;
    EnrollmentStatus status = enrollment_status(base::unix_time_ms());
    return status ? std::nullopt : std::optional(status.error());
}

std::optional<std::string> host_account_id() {
    return base::trimmed_environment("QUILLOMAR_HOST_ACCOUNT_ID");
}

std::optional<std::string> host_account_number() {
    return base::trimmed_environment("QUILLOMAR_HOST_ACCOUNT_NUMBER");
}

std::expected<std::vector<crypto::Ed25519PublicKey>, std::string> account_snapshot_verify_keys() {
    return key_list_setting("QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX");
}

EnrollmentStatus enrollment_status(std::uint64_t now_ms) {
    auto keys = account_snapshot_verify_keys();
    if (!keys) return refuse("account_anchor_unreadable");
    auto host = loaded_host_identity();
    if (!host) return refuse("host_identity_unavailable");
    auto account_number = host_account_number();
    if (!account_number) return refuse("account_number_not_configured");
    // The expectation only refers to `keys`, `account_number` and `host`. These locals live until
    // the call returns, and the resulting VerifiedBinding holds its own copies.
    return load_enrollment_binding({*keys, *account_number, *host, now_ms});
}

EnrollmentStatus verify_enrollment_binding(const SignedBinding& binding, const BindingExpectation& expected) {
    using canonical::HostEnrollmentBinding;
    // Gives an empty key list its own code. Without this, a host with no configured keys would
    // seem to have a binding with a bad signature.
    if (expected.account_keys.empty()) return refuse("enrollment_binding_no_account_anchor");
    // The signature is checked over the raw body bytes before they are parsed, so the parser and
    // all later checks see only content that an account key has signed.
    const crypto::Ed25519PublicKey* signer = canonical::find_signer(
        expected.account_keys, HostEnrollmentBinding::kSchema, binding.body, binding.signature);
    if (signer == nullptr) return refuse("enrollment_binding_bad_signature");
    auto body = canonical::parse_host_enrollment_binding_v1(binding.body);
    if (!body) return refuse("enrollment_binding_malformed");

    if (body->account_id != expected.account_number) return refuse("enrollment_binding_account_mismatch");
    if (body->host_id != expected.host.host_id) return refuse("enrollment_binding_host_mismatch");
    // The body holds a hash of the host's public key, not the key itself. A host that keeps its id
    // but has another key is refused here.
    if (body->host_pubkey_sha256 != crypto::default_suite().transcript_hash(expected.host.public_key))
        return refuse("enrollment_binding_host_key_mismatch");
    // Only bindings that become valid some time after they were issued are checked here. Others are valid
    // immediately, even if this host's clock is slightly behind the issuer's.
    const bool has_delayed_start = body->not_before_ms > body->issued_at_ms;
    // With issue and start both at 1000, a host whose clock shows 990 skips this check. With a
    // start at 1001, it is refused until its clock shows 1001.
    if (has_delayed_start && expected.now_ms < body->not_before_ms)
        return refuse("enrollment_binding_not_yet_valid");
    // An issuer's clock may be up to 300,000 ms ahead of this host's. One millisecond more is
    // refused.
    if (body->issued_at_ms > saturating_sum(expected.now_ms, kMaxIssuedAheadMs))
        return refuse("enrollment_binding_future_issued");
    // The earlier limit wins: a `not_after_ms` of five days after issue still ends after one day,
    // while one of an hour after issue ends after that hour. The end is exclusive, so the binding
    // is already expired at `expires_at_ms` itself.
    std::uint64_t expires_at_ms = std::min(body->not_after_ms, saturating_sum(body->issued_at_ms, kMaxAgeMs));
    if (expected.now_ms >= expires_at_ms) return refuse("enrollment_binding_expired");
    return VerifiedBinding{body->account_id, body->account_key_id, *signer, body->issued_at_ms,
                           expires_at_ms};
}

EnrollmentStatus load_enrollment_binding(const BindingExpectation& expected) {
    auto path = enrollment_binding_path();
    // An unknown path is treated like a file that doesn't exist. Any other read error also ends up
    // as "enrollment_binding_missing".
    auto text = path ? read_signed_file(*path) : fail(base::IoError::os(ENOENT));
    if (!text) return refuse("enrollment_binding_missing");
    auto stored = base::read_json<StoredBinding>(*text);
    if (!stored || stored->schema != kFileSchema) return refuse("enrollment_binding_malformed");
    const auto signed_binding = decode_binding(stored->body_b64, stored->signature_b64);
    if (!signed_binding) return refuse("enrollment_binding_malformed");
    TRY(VerifiedBinding binding, verify_enrollment_binding(*signed_binding, expected));
    // The fetch time comes from the wrapper and isn't covered by the signature, so it is added
    // after verification and plays no part in the verdict.
    binding.fetched_at_ms = stored->fetched_at_ms;
    return binding;
}

Outcome<std::string> store_enrollment_binding(const SignedBinding& binding, std::uint64_t fetched_at_ms) {
    auto path = enrollment_binding_path();
    if (!path) return fail(std::string("no enrollment binding path (home directory unknown)"));
    StoredBinding stored{std::string(kFileSchema), base::to_base64(binding.body),
                         base::to_base64(binding.signature), fetched_at_ms};
    store_signed_file(*path, base::write_json(stored), 0666);
    return {};
}

void remove_enrollment_binding() {
    if (auto path = enrollment_binding_path()) remove_signed_file(*path);
}

std::expected<SignedBinding, BackendFetchError> parse_host_binding_response(std::uint16_t http_status,
                                                                            std::string_view reply) {
    using namespace backend_fetch_error;
    auto malformed = [](std::string detail) { return fail(MalformedResponse{std::move(detail)}); };
    // The status is checked before the body is read as a binding. The service's error text is
    // optional: a reply that isn't the expected JSON, such as a proxy's HTML page, still yields
    // the HTTP status.
    if (http_status < 200 || http_status > 299) {
        auto error = base::read_json<ApiError>(reply);
        auto text = error ? std::optional(error->error) : std::nullopt;
        return fail(Backend{backend_call_error::Status{http_status, text}});
    }
    auto response = base::read_json<HostBindingFetchResponse>(reply);
    if (!response) return malformed("binding response is not the expected JSON");
    auto binding = decode_binding(response->host_binding_body, response->host_binding_signature);
    return binding ? *std::move(binding)
                   : std::expected<SignedBinding, BackendFetchError>(malformed(binding.error()));
}

std::expected<SignedBinding, std::string> decode_binding(std::string_view body, std::string_view signature) {
    auto body_bytes = base::from_base64(body);
    if (!body_bytes) return fail(std::string("host_binding_body is not base64"));
    const auto signature_bytes = parse_signature(signature);
    if (!signature_bytes) return fail(std::string("host_binding_signature is not 64 base64 bytes"));
    return SignedBinding{*std::move(body_bytes), *signature_bytes};
}

}  // namespace quillomar::host

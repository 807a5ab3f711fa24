/*
 * Collects the signed trust snapshot and enrolment binding for registration with relays, or
 * explains why that failed. The snapshot is fetched first and its signer must be among the
 * account's keys; only then is the binding requested. Both documents go into one material object,
 * which is returned only when complete. A failure at any step is turned into a short code and a
 * readable detail, both of which depend on the document being fetched.
 */
#include "host/trust/registration_material.h"

#include <fmt/format.h>

#include "base/base64.h"
#include "canonical/public_key.h"
#include "canonical/signed_message.h"
#include "canonical/trust_snapshot_v4.h"
#include "host/trust/controller_keys.h"
#include "host/trust/enrollment.h"
#include "host/trust/trust_snapshots.h"

namespace quillomar::host {
namespace {

using canonical::TrustSnapshotV4;
using namespace backend_call_error;
using namespace backend_fetch_error;

constexpr std::string_view kEnvelopeSchema = "ZQ-trust-snapshot-v4-envelope";

// Visitor that turns a fetch error into a code. Most codes get the document as a prefix, so a
// network failure becomes "snapshot_network_error" or "binding_network_error". A new error
// alternative needs an overload here, or std::visit won't compile.
struct FailureCode {
    HostDocumentKind kind;

    std::string operator()(const ClientSetup&) const { return named("client_setup_failed"); }
    std::string operator()(const Network&) const { return named("network_error"); }
    std::string operator()(const BodyRead&) const { return named("read_failed"); }
    std::string operator()(const Status& e) const {
        // A 404 has a special meaning only for the binding. For the snapshot it falls through to
        // "snapshot_http_404".
        if (e.status == 404 && kind == HostDocumentKind::EnrollmentBinding) return "binding_missing";
        // Applies to both documents and has no prefix, since the status concerns the host and not
        // the document.
        if (e.status == 426) return "host_below_version_floor";
        return named(fmt::format("http_{}", e.status));
    }
    // Backend wraps another variant, so the same visitor is applied again to the inner error.
    std::string operator()(const Backend& e) const { return std::visit(*this, e.error); }
    std::string operator()(const NotV4Schema&) const { return named("not_v4"); }
    std::string operator()(const MalformedResponse&) const { return named("malformed"); }
    std::string operator()(const NoPinnedAnchor&) const { return named("signer_not_pinned"); }

    std::string named(std::string_view what) const {
        return fmt::format("{}_{}", kind == HostDocumentKind::TrustSnapshot ? "snapshot" : "binding", what);
    }
};

/// Copies the snapshot from the reply into the admission material.
Outcome<BackendFetchError> read_snapshot(const base::HttpReply& reply,
                                         const std::vector<crypto::Ed25519PublicKey>& account_keys,
                                         protocol::AdmissionMaterial& material) {
    const auto malformed = [](std::string detail) { return fail(MalformedResponse{std::move(detail)}); };
    if (!reply.ok()) {
        const auto error = base::read_json<ApiError>(reply.body);
        return fail(Backend{Status{reply.status, error ? std::optional(error->error) : std::nullopt}});
    }
    const auto envelope = base::read_json<TrustSnapshotV2Envelope>(reply.body);
    if (!envelope) return malformed("snapshot envelope is not the expected JSON");
    // Checked before decoding, so a snapshot in another format is reported with its schema and not
    // as malformed.
    if (envelope->schema != kEnvelopeSchema) return fail(NotV4Schema{envelope->schema});
    auto body = base::from_base64(envelope->canonical_body_b64);
    if (!body) return malformed("canonical_body_b64 is not base64");
    const auto signature = parse_signature(envelope->signature_b64);
    if (!signature) return malformed("signature_b64 is not 64 base64 bytes");
    // Tries the account's keys on the decoded bytes, because the envelope's own statements can't
    // establish who signed it. An empty key list therefore ends as "signer_not_pinned".
    const auto* signer = canonical::find_signer(account_keys, TrustSnapshotV4::kSchema, *body, *signature);
    if (!signer) return fail(NoPinnedAnchor{});
    const auto canonical_key = canonical::canonical_pubkey_bytes(canonical::kEd25519Algorithm, *signer);
    if (!canonical_key) return malformed("signer key has no canonical form");
    // Assigned only after every check has passed, so a failed read leaves `material` unchanged.
    // The signer is stored in canonical form, while the body keeps exactly the bytes that were
    // signed.
    material.snapshot = *std::move(body);
    material.snapshot_signer = *canonical_key;
    material.snapshot_signature = *signature;
    return {};
}

}  // namespace

AdmissionBlockReason AdmissionBlockReason::diagnostic_off() {
    return {"diagnostic_off",
            "QUILLOMAR_HOST_V4_REGISTRATION is explicitly off (diagnostic mode): no POP registration, every "
            "session refused"};
}

AdmissionBlockReason AdmissionBlockReason::fetch_failed(HostDocumentKind kind,
                                                        const BackendFetchError& error) {
    // Only a Backend error can mean that no answer came. The other alternatives describe a reply
    // that was received but not accepted, so `unanswered` stays false for them.
    const auto* backend = std::get_if<Backend>(&error);
    return {std::visit(FailureCode{kind}, error),
            fmt::format("{} fetch: {}",
                        kind == HostDocumentKind::TrustSnapshot ? "trust-snapshot" : "enrollment-binding",
                        message(error)),
            backend != nullptr && is_unanswered(backend->error)};
}

std::expected<protocol::AdmissionMaterial, AdmissionBlockReason> fetch_admission_material(
    const AccountService& service, const std::vector<crypto::Ed25519PublicKey>& account_keys,
    const std::stop_token& stop) {
    const auto blocked = [](HostDocumentKind kind, const BackendFetchError& error) {
        return fail(AdmissionBlockReason::fetch_failed(kind, error));
    };
    protocol::AdmissionMaterial material;
    const auto snapshot = service.fetch_host_document(HostDocumentKind::TrustSnapshot, stop);
    // The failed call's error is wrapped in Backend so that transport failures and HTTP statuses
    // take the same route to a code.
    if (!snapshot) return blocked(HostDocumentKind::TrustSnapshot, Backend{snapshot.error()});
    // Returning here saves the second request, as the material is useless without the snapshot.
    if (const auto read = read_snapshot(*snapshot, account_keys, material); !read)
        return blocked(HostDocumentKind::TrustSnapshot, read.error());

    const auto reply = service.fetch_host_document(HostDocumentKind::EnrollmentBinding, stop);
    if (!reply) return blocked(HostDocumentKind::EnrollmentBinding, Backend{reply.error()});
    auto binding = parse_host_binding_response(reply->status, reply->body);
    if (!binding) return blocked(HostDocumentKind::EnrollmentBinding, binding.error());
    material.host_binding = std::move(binding->body);
    material.host_binding_signature = binding->signature;
    return material;
}

}  // namespace quillomar::host

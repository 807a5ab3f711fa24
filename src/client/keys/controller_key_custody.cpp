/*
 * Decides by the opening text of a message whether the controller key may sign it. The methods for
 * handshakes and proofs either refuse with SigningDomainRejected or pass the bytes unchanged to
 * the subclass, and documents are first combined with their domain.
 */
#include "client/keys/controller_key_custody.h"

#include "canonical/signed_message.h"

namespace quillomar::client {
namespace {

constexpr std::string_view kControllerProof = "ZQ-controller-pop-v1\n";
// The newline is part of the prefix. "ZQ-device-pop-v1" without it is no device proof, and sign()
// accepts it.
constexpr std::string_view kDeviceProof = "ZQ-device-pop-v1\n";
// Shorter than kControllerProof on purpose of sign(), which thereby also refuses texts such as
// "ZQ-controller-change-auth-v1".
constexpr std::string_view kControllerTexts = "ZQ-controller-";

std::unexpected<transport::ControllerKeyCustodyError> refused() {
    return fail(transport::ControllerKeyCustodyError::SigningDomainRejected);
}

}  // namespace

crypto::Hash ControllerKeyCustody::controller_pubkey_digest() const {
    return crypto::default_suite().transcript_hash(canonical_pubkey_bytes());
}

crypto::Ed25519PublicKey ControllerKeyCustody::public_key() const {
    // value() throws if there is no raw key, so subclasses must return a valid canonical key.
    return canonical::raw_key_of(canonical_pubkey_bytes()).value();
}

ControllerKeyCustody::Result ControllerKeyCustody::sign(ByteView preimage) const {
    const std::string_view text = text_of(preimage);
    if (text.starts_with(kControllerTexts) || text.starts_with(kDeviceProof)) return refused();
    return sign_as_given(preimage);
}

ControllerKeyCustody::Result ControllerKeyCustody::sign_document(std::string_view domain,
                                                                 ByteView body) const {
    return sign_as_given(canonical::signed_message(domain, body));
}

ControllerKeyCustody::Result ControllerKeyCustody::sign_r1_pop(ByteView proof) const {
    return text_of(proof).starts_with(kControllerProof) ? sign_as_given(proof) : refused();
}

ControllerKeyCustody::Result ControllerKeyCustody::sign_device_pop(ByteView proof) const {
    return text_of(proof).starts_with(kDeviceProof) ? sign_as_given(proof) : refused();
}

}  // namespace quillomar::client

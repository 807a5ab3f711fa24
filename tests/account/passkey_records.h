#pragma once

#include "base/base64.h"
#include "base/json_record.h"
#include "crypto/suite.h"
#include "platform/deployment.h"

/// WebAuthn messages between authenticators and the account service.
namespace quillomar::testing {

/// Decodes a binary member of such a message.
inline Bytes from_base64url(const std::string& text) {
    return base::from_base64(text, base::Base64::UrlUnpadded).value_or(Bytes());
}
inline std::string to_base64url(ByteView bytes) { return base::to_base64(bytes, base::Base64::UrlUnpadded); }

/// The data that the authenticator signs.
struct PasskeyClientData {
    std::string type;
    std::string challenge;
    std::string origin;
    JSON_RECORD(PasskeyClientData, type, challenge, origin)
};
struct PasskeyProof {
    std::string client_data;
    std::optional<std::string> attestation = {};         ///< for a new passkey
    std::optional<std::string> authenticator_data = {};  ///< for an existing passkey, with its signature
    std::optional<std::string> signature = {};
    JSON_RECORD(PasskeyProof, named(client_data, "clientDataJSON"), named(attestation, "attestationObject"),
                camel(authenticator_data), signature)
};
struct PasskeyAnswer {
    std::string id;
    std::string raw_id;
    std::string type;
    PasskeyProof response;
    JSON_RECORD(PasskeyAnswer, id, camel(raw_id), type, response)
};

/// Returns the start of the authenticator's data: the domain's hash, and flags which state that the user was
/// present and has been verified.
inline Bytes new_authenticator_data(std::uint8_t more_flags = 0) {
    const auto domain = crypto::default_suite().transcript_hash(bytes_of(platform::kPasskeyDomain));
    Bytes data(domain.begin(), domain.end());
    data.push_back(0x05 | more_flags);
    data.resize(data.size() + 4);  // the signature counter, which is always 0
    return data;
}
/// Returns the message that a passkey signs when it is used.
inline Bytes signed_by_passkey(const Bytes& authenticator_data, ByteView client_data) {
    Bytes message = authenticator_data;
    const auto digest = crypto::default_suite().transcript_hash(client_data);
    message.insert(message.end(), digest.begin(), digest.end());
    return message;
}
/// The flag for a new passkey. It is followed by 16 bytes that identify the manufacturer, the length of the
/// passkey's id, the id, and the key.
constexpr std::uint8_t kNewPasskey = 0x40;
/// The start of an encoded Ed25519 key.
constexpr std::array<std::uint8_t, 10> kCoseKey = {0xA4, 0x01, 0x01, 0x03, 0x27,
                                                   0x20, 0x06, 0x21, 0x58, 0x20};

}  // namespace quillomar::testing

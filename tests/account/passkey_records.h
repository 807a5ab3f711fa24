#pragma once

#include "base/base64.h"
#include "base/json_record.h"
#include "crypto/suite.h"
#include "platform/deployment.h"

/// What an authenticator and the account service tell each other, as WebAuthn has it.
namespace quillomar::testing {

/// Bytes that a member of such a document carries.
inline Bytes from_url64(const std::string& text) {
    return base::from_base64(text, base::Base64::UrlUnpadded).value_or(Bytes());
}
inline std::string to_url64(ByteView bytes) { return base::to_base64(bytes, base::Base64::UrlUnpadded); }

/// What the authenticator's signature covers.
struct PasskeyClientData {
    std::string type;
    std::string challenge;
    std::string origin;
    JSON_RECORD(PasskeyClientData, type, challenge, origin)
};
struct PasskeyProof {
    std::string client_data;
    std::optional<std::string> attestation = {};         ///< of a new passkey
    std::optional<std::string> authenticator_data = {};  ///< with its signature, of one in use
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

/// How the authenticator's data begins: for whom it is, and that somebody was there and has been recognised.
inline Bytes new_authenticator_data(std::uint8_t more_flags = 0) {
    const auto domain = crypto::default_suite().transcript_hash(bytes_of(platform::kPasskeyDomain));
    Bytes data(domain.begin(), domain.end());
    data.push_back(0x05 | more_flags);
    data.resize(data.size() + 4);  // it counts nothing
    return data;
}
/// What a passkey signs when it is used.
inline Bytes signed_by_passkey(const Bytes& authenticator_data, ByteView client_data) {
    Bytes message = authenticator_data;
    const auto digest = crypto::default_suite().transcript_hash(client_data);
    message.insert(message.end(), digest.begin(), digest.end());
    return message;
}
/// With this flag a new passkey follows: 16 bytes of the maker's, its id with the length before it, its key.
constexpr std::uint8_t kNewPasskey = 0x40;
/// How an Ed25519 key begins.
constexpr std::array<std::uint8_t, 10> kCoseKey = {0xA4, 0x01, 0x01, 0x03, 0x27,
                                                   0x20, 0x06, 0x21, 0x58, 0x20};

}  // namespace quillomar::testing

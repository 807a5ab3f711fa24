#include "authenticator.h"

#include "canonical/cbor_encoder.h"
#include "canonical/testing/documents.h"
#include "passkey_records.h"

namespace quillomar::testing {
namespace {

struct Options {
    std::string challenge;
    JSON_RECORD(Options, challenge)
};

std::string client_data(std::string type, const std::string& options) {
    return base::write_json(PasskeyClientData{std::move(type), base::read_json<Options>(options)->challenge,
                                              "android:apk-key-hash:AAAA"});
}

}  // namespace

Authenticator::Authenticator() {
    crypto::fill_random(key_.mutable_view());
    Bytes id(16);
    crypto::fill_random(id);
    id_ = to_base64url(id);
}

std::string Authenticator::create(const std::string& options) const {
    const Bytes id = from_base64url(id_);
    const auto key = crypto::default_suite().ed25519_public_from_secret(key_);
    Bytes data = new_authenticator_data(kNewPasskey);
    data.resize(data.size() + 17);
    data.push_back(static_cast<std::uint8_t>(id.size()));
    for (const ByteView part : {ByteView(id), ByteView(kCoseKey), ByteView(key)})
        data.insert(data.end(), part.begin(), part.end());
    const Json attestation = {
        {"fmt", "none"}, {"attStmt", Json::object()}, {"authData", "hex:" + base::to_hex(data)}};
    const Bytes document = canonical::encode_canonical(document_of(attestation)).value();
    return base::write_json(
        PasskeyAnswer{id_,
                      id_,
                      "public-key",
                      {.client_data = to_base64url(bytes_of(client_data("webauthn.create", options))),
                       .attestation = to_base64url(document)}});
}

std::string Authenticator::get(const std::string& options) const {
    const std::string client = client_data("webauthn.get", options);
    const Bytes data = new_authenticator_data();
    const auto signature =
        crypto::default_suite().ed25519_sign(key_, signed_by_passkey(data, bytes_of(client)));
    return base::write_json(PasskeyAnswer{id_,
                                          id_,
                                          "public-key",
                                          {.client_data = to_base64url(bytes_of(client)),
                                           .authenticator_data = to_base64url(data),
                                           .signature = to_base64url(signature)}});
}

}  // namespace quillomar::testing

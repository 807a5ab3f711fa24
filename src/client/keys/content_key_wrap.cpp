#include "client/keys/content_key_wrap.h"

#include "crypto/aes_gcm.h"
#include "protocol/relay/relay_fields.h"

namespace quillomar::client {
namespace {

using crypto::LockedSecret;
using crypto::Secret32;
using Error = transport::ControllerKeyCustodyError;

constexpr std::string_view kMagic("ZQCEKP256ECDH1\0", 15);
constexpr std::string_view kSalt = "ZQ-controller-custody-p256-ecdh-cek-wrap-v1";
constexpr std::string_view kInfo = "ZQ-controller-custody-p256-ecdh-cek-info-v1";

std::expected<LockedSecret, Error> wrap_key(const Secret32& shared, ByteView ephemeral, ByteView recipient) {
    const Bytes info = protocol::RelayWriter(kInfo).long_bytes(ephemeral).long_bytes(recipient).take();
    const crypto::CryptoSuite& suite = crypto::default_suite();
    return lock_secret(suite.hkdf_expand_key(suite.hkdf_extract(bytes_of(kSalt), shared.view()), info));
}

}  // namespace

std::expected<Bytes, Error> wrap_content_key(const Secret32& content_key, ByteView recipient) {
    const crypto::P256KeyPair ephemeral = crypto::p256_keygen();
    const auto secret = crypto::p256_dh(ephemeral.secret, recipient);
    if (!secret) return fail(Error::ProvenanceMismatch);
    TRY(const LockedSecret shared, lock_secret(*secret));
    TRY(const LockedSecret key, wrap_key(*shared, ephemeral.public_key, recipient));
    crypto::Nonce nonce;
    crypto::fill_random(nonce);

    return protocol::RelayWriter(kMagic)
        .long_bytes(ephemeral.public_key)
        .long_bytes(nonce)
        .long_bytes(crypto::aes_gcm_seal(*key, nonce, bytes_of(kMagic), content_key.view()))
        .take();
}

std::expected<LockedSecret, Error> unwrap_content_key(ByteView wrapped, const KeyStoreKey& recipient) {
    base::ByteReader reader(wrapped);
    const bool known = text_of(reader.take(kMagic.size())) == kMagic;
    const ByteView ephemeral = reader.take(reader.u32());
    const ByteView nonce_field = reader.take(reader.u32());
    const ByteView ciphertext = reader.take(reader.u32());
    if (!known || !reader.finished()) return fail(Error::BlobCorrupt);

    crypto::Nonce nonce;
    if (ephemeral.size() != std::tuple_size_v<crypto::P256PublicKey> || nonce_field.size() != nonce.size() ||
        ciphertext.size() != Secret32::size() + crypto::kAeadTagLen) {
        return fail(Error::DecryptAuthFailed);
    }
    std::ranges::copy(nonce_field, nonce.begin());

    TRY(const LockedSecret shared, recipient.agree(ephemeral));
    TRY(const LockedSecret key, wrap_key(*shared, ephemeral, recipient.public_key()));
    const auto content_key = crypto::aes_gcm_open(*key, nonce, bytes_of(kMagic), ciphertext);
    if (!content_key) return fail(Error::DecryptAuthFailed);
    return lock_secret(Secret32(std::span<const std::uint8_t, Secret32::size()>(*content_key)));
}

}  // namespace quillomar::client

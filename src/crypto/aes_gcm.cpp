#include "crypto/aes_gcm.h"

#include <openssl/evp.h>

#include <memory>

#include "base/end_process.h"
#include "base/result.h"

namespace quillomar::crypto {
namespace {

using Context = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

void require(bool done) {
    if (!done) base::end_process("AES-256-GCM operation failed");
}

/// Returns a context with the key, the nonce and the associated data.
Context begin(const Secret32& key, const Nonce& nonce, ByteView associated, bool sealing) {
    Context context(EVP_CIPHER_CTX_new(), &EVP_CIPHER_CTX_free);
    int done = 0;
    require(context != nullptr && EVP_CipherInit_ex(context.get(), EVP_aes_256_gcm(), nullptr, key.data(),
                                                    nonce.data(), sealing) == 1);
    require(EVP_CipherUpdate(context.get(), nullptr, &done, associated.data(),
                             static_cast<int>(associated.size())) == 1);
    return context;
}

void transform(const Context& context, ByteView from, std::uint8_t* to) {
    int done = 0;
    require(EVP_CipherUpdate(context.get(), to, &done, from.data(), static_cast<int>(from.size())) == 1);
}

}  // namespace

Bytes aes_gcm_seal(const Secret32& key, const Nonce& nonce, ByteView associated, ByteView plaintext) {
    Bytes sealed(plaintext.size() + kAeadTagLen);
    std::uint8_t* tag = sealed.data() + plaintext.size();
    int done = 0;
    const Context context = begin(key, nonce, associated, true);
    transform(context, plaintext, sealed.data());
    require(EVP_CipherFinal_ex(context.get(), tag, &done) == 1 &&
            EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_GET_TAG, kAeadTagLen, tag) == 1);
    return sealed;
}

std::expected<SecretBuffer, CryptoError> aes_gcm_open(const Secret32& key, const Nonce& nonce,
                                                      ByteView associated, ByteView sealed) {
    if (sealed.size() < kAeadTagLen) return fail(crypto_error::BadLength{kAeadTagLen, sealed.size()});
    const ByteView ciphertext = sealed.first(sealed.size() - kAeadTagLen);
    std::array<std::uint8_t, kAeadTagLen> tag;
    std::ranges::copy(sealed.last(kAeadTagLen), tag.begin());
    SecretBuffer plaintext(ciphertext.size());
    int done = 0;
    const Context context = begin(key, nonce, associated, false);
    transform(context, ciphertext, plaintext.data());
    require(EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_SET_TAG, kAeadTagLen, tag.data()) == 1);
    if (EVP_CipherFinal_ex(context.get(), tag.data(), &done) != 1)
        return fail(crypto_error::AeadAuthFailed{});
    return plaintext;
}

}  // namespace quillomar::crypto

#include "host/passwords/password_hash.h"

#include <sodium.h>

#include <array>

#include "base/result.h"
#include "crypto/suite.h"

namespace quillomar::host {
namespace {

constexpr unsigned long long kPasses = 2;
constexpr std::size_t kMemory = std::size_t{19456} * 1024;

const char* chars_of(ByteView secret) { return text_of(secret).data(); }

}  // namespace

std::expected<std::string, std::string_view> hash_password_argon2id(ByteView secret) {
    crypto::default_suite();  // initializes the library
    std::array<char, crypto_pwhash_argon2id_STRBYTES> phc;
    if (crypto_pwhash_argon2id_str(phc.data(), chars_of(secret), secret.size(), kPasses, kMemory) != 0)
        return fail(std::string_view("argon2 hash"));
    return phc.data();
}

bool verify_phc_string(ByteView secret, const std::string& phc) {
    crypto::default_suite();
    return crypto_pwhash_str_verify(phc.c_str(), chars_of(secret), secret.size()) == 0;
}

}  // namespace quillomar::host

/*
 * Makes Base32 secrets and computes six-digit codes from a secret and a time. The number of the
 * current 30-second period is signed with HMAC-SHA1 under the decoded secret, and four bytes of
 * the digest become the code.
 */
#include "totp.h"

#include <fmt/format.h>
#include <openssl/hmac.h>

#include "base/clock.h"
#include "crypto/suite.h"

namespace quillomar::testing {
namespace {

constexpr std::string_view kAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";
constexpr std::uint64_t kPeriod = 30;

// Gathers 5 bits per character and emits a byte once 8 are there, so 8 characters give 5 bytes.
// Expects only characters of kAlphabet, without padding.
Bytes from_base32(std::string_view text) {
    Bytes bytes;
    std::uint32_t bits = 0;
    int count = 0;
    for (const char c : text) {
        bits = bits << 5 | static_cast<std::uint32_t>(kAlphabet.find(c));
        count += 5;
        if (count < 8) continue;
        count -= 8;
        bytes.push_back(static_cast<std::uint8_t>(bits >> count));
    }
    return bytes;
}

}  // namespace

std::string new_totp_secret() {
    std::array<std::uint8_t, 32> random;
    crypto::fill_random(random);
    std::string secret;
    // 256 is a multiple of 32, so the remainder favours no character. 32 characters of 5 bits make
    // 20 bytes.
    for (const std::uint8_t byte : random) secret += kAlphabet[byte % kAlphabet.size()];
    return secret;
}

std::string totp_code(std::string_view secret, std::uint64_t unix_seconds) {
    std::array<std::uint8_t, 8> counter;
    const std::uint64_t period = unix_seconds / kPeriod;
    // Most significant byte first, as the standard requires.
    for (std::size_t i = 0; i < counter.size(); ++i)
        counter[i] = static_cast<std::uint8_t>(period >> (56 - 8 * i));
    const Bytes key = from_base32(secret);
    std::array<std::uint8_t, 20> digest;
    HMAC(EVP_sha1(), key.data(), static_cast<int>(key.size()), counter.data(), counter.size(), digest.data(),
         nullptr);
    // At most 15, so `at + 3` stays within the 20 bytes.
    const std::size_t at = digest[19] & 0x0F;
    const std::uint32_t number =
        (digest[at] & 0x7Fu) << 24 | digest[at + 1] << 16 | digest[at + 2] << 8 | digest[at + 3];
    // Keeps leading zeros: 42 becomes "000042".
    return fmt::format("{:06}", number % 1'000'000);
}

std::string totp_code(std::string_view secret) { return totp_code(secret, base::unix_time_ms() / 1000); }

bool totp_matches(std::string_view secret, std::string_view code) {
    const std::uint64_t now = base::unix_time_ms() / 1000;
    return code == totp_code(secret, now) || code == totp_code(secret, now - kPeriod) ||
           code == totp_code(secret, now + kPeriod);
}

}  // namespace quillomar::testing

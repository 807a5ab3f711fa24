#include "pop/admission/trust_reader_settings.h"

#include <fmt/format.h>
#include <openssl/ssl.h>

#include <algorithm>
#include <array>
#include <memory>

#include "base/environment.h"
#include "base/files.h"
#include "base/hex.h"
#include "base/result.h"
#include "base/socket_address.h"
#include "base/strings.h"
#include "canonical/public_key.h"

namespace quillomar::pop {
namespace {

constexpr const char* kUrl = "QUILLOMAR_POP_TRUST_READER_URL";
constexpr const char* kClientCertificate = "QUILLOMAR_POP_TRUST_READER_CLIENT_CERT";
constexpr const char* kClientKey = "QUILLOMAR_POP_TRUST_READER_CLIENT_KEY";
constexpr const char* kAuthorities = "QUILLOMAR_POP_TRUST_READER_CA";
constexpr const char* kTimeout = "QUILLOMAR_POP_TRUST_READER_TIMEOUT_MS";
constexpr const char* kOutcomeKeys = "QUILLOMAR_POP_ADMISSION_OUTCOME_PUBKEYS";

constexpr std::uint64_t kMaxTimeoutMs = 24 * 3'600'000;
constexpr std::size_t kMaxPemFileSize = 1024 * 1024;

/// Returns true if the files contain valid certificates and a valid key. Rejects keys with a passphrase,
/// because no user is there to enter it.
bool usable(const std::string& certificate, const std::string& key, const std::string& authorities) {
    const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> context(SSL_CTX_new(TLS_client_method()),
                                                                    &SSL_CTX_free);
    SSL_CTX_set_default_passwd_cb(context.get(), [](char*, int, int, void*) { return 0; });
    return SSL_CTX_use_certificate_chain_file(context.get(), certificate.c_str()) == 1 &&
           SSL_CTX_use_PrivateKey_file(context.get(), key.c_str(), SSL_FILETYPE_PEM) == 1 &&
           SSL_CTX_check_private_key(context.get()) == 1 &&
           SSL_CTX_load_verify_file(context.get(), authorities.c_str()) == 1;
}

bool has_one_key(std::string_view pem) {
    constexpr std::string_view kEnd = "PRIVATE KEY-----";  // end of the first and of the last line
    std::size_t lines = 0;
    for (std::size_t at = 0; (at = pem.find(kEnd, at)) != std::string_view::npos; at += kEnd.size()) ++lines;
    return lines == 2;
}

std::expected<Duration, std::string> read_timeout() {
    const auto text = base::environment(kTimeout);
    if (!text) return TrustReaderSettings().timeout;
    const auto milliseconds = base::parse_u64(*text);
    if (!milliseconds) return fail(fmt::format("{} must be a positive integer (ms)", kTimeout));
    if (*milliseconds == 0) return fail(fmt::format("{} must be non-zero", kTimeout));
    return std::chrono::milliseconds(std::min(*milliseconds, kMaxTimeoutMs));
}

std::expected<crypto::Ed25519PublicKey, std::string> read_outcome_key(std::string_view text,
                                                                      std::size_t number) {
    const auto bytes = base::from_hex(text);
    if (!bytes) return fail(fmt::format("admission outcome pubkey #{} is not hex", number));
    crypto::Ed25519PublicKey key;
    if (bytes->size() != key.size()) {
        return fail(
            fmt::format("admission outcome pubkey #{} must be 32 bytes, got {}", number, bytes->size()));
    }
    std::ranges::copy(*bytes, key.begin());
    if (!canonical::validate_ed25519_point(key))
        return fail(fmt::format("admission outcome pubkey #{} is not a valid key", number));
    return key;
}

std::expected<std::vector<crypto::Ed25519PublicKey>, std::string> read_outcome_keys() {
    const std::string list = base::environment(kOutcomeKeys).value_or("");
    std::vector<crypto::Ed25519PublicKey> keys;
    std::size_t number = 0;
    for (const std::string_view piece : base::split_list(list)) {
        const std::size_t place = number++;
        if (piece.empty()) continue;
        TRY(keys.emplace_back(), read_outcome_key(piece, place));
    }
    return keys;
}

}  // namespace

std::expected<std::optional<TrustReaderSettings>, std::string> read_trust_reader_settings(bool required) {
    const std::array where = {base::environment(kUrl), base::environment(kClientCertificate),
                              base::environment(kClientKey), base::environment(kAuthorities)};
    const auto is_set = [](const auto& value) { return value.has_value(); };
    const bool any = std::ranges::any_of(where, is_set);
    if (!any && required) {
        return fail(
            fmt::format("pop_wire_mode=v4-strict requires the V4 trust-reader config ({} + "
                        "cert/key/ca), but none is set",
                        kUrl));
    }
    if (!any) return std::nullopt;
    if (!std::ranges::all_of(where, is_set)) {
        return fail(fmt::format("V4 trust-reader config is partial: set ALL of {}/{}/{}/{}, or none", kUrl,
                                kClientCertificate, kClientKey, kAuthorities));
    }

    TrustReaderSettings settings;
    TRY(settings.timeout, read_timeout());
    const auto host = base::https_base_host(*where[0]);
    const auto certificate = base::read_text_file(*where[1], kMaxPemFileSize);
    const auto key = base::read_text_file(*where[2], kMaxPemFileSize);
    const auto authorities = base::read_text_file(*where[3], kMaxPemFileSize);
    if (!host || !certificate || !key || !authorities || !has_one_key(*key) ||
        !usable(*where[1], *where[2], *where[3])) {
        return fail(std::string("failed to build the V4 trust-reader mTLS client (check URL / cert paths)"));
    }
    settings.url = *where[0];
    while (settings.url.ends_with('/')) settings.url.pop_back();
    settings.tls = {.authorities = *authorities, .certificate = *certificate, .private_key = *key};
    fmt::print(stderr, "V4 trust reader host={} ({}; TLS SNI hint)\n", *host,
               host->starts_with('[') || base::IpAddress::parse(*host) ? "IP literal" : "DNS name");

    TRY(settings.outcome_keys, read_outcome_keys());
    fmt::print(stderr, "admission outcome verification keys={} ({})\n", settings.outcome_keys.size(),
               settings.outcome_keys.empty()
                   ? "no signed verdict will be accepted; nothing is depublished on this path"
                   : "signed verdicts accepted");
    return settings;
}

}  // namespace quillomar::pop

#include "client/account/login_file.h"

#include <fcntl.h>
#include <fmt/format.h>

#include <thread>

#include "base/base64.h"
#include "base/environment.h"
#include "base/secret_file.h"
#include "base/stored_file.h"
#include "base/strings.h"
#include "client/account/login_companions.h"
#include "crypto/aes_gcm.h"

namespace quillomar::client {
namespace {

using Kind = AccountError::Kind;
using crypto::Secret32;
using std::filesystem::path;

constexpr std::uint32_t kWrittenVersion = 2;
constexpr std::size_t kMaxFileSize = 1 << 20;
constexpr int kKeyAttempts = 50;
constexpr Duration kKeyRetryInterval = 2ms;

struct EnvelopeVersion {
    std::uint32_t version;
    JSON_RECORD(EnvelopeVersion, version)
};
struct EncryptedSession {
    std::uint32_t version;
    std::string nonce;
    std::string ciphertext;
    JSON_RECORD(EncryptedSession, version, nonce, ciphertext)
};
/// Secret of the second factor. Older clients stored it in the saved login.
struct LegacySeed {
    std::optional<std::string> mfa_secret;
    JSON_RECORD(LegacySeed, mfa_secret)
};

/// Returns additional authenticated data, which binds the ciphertext to its version.
std::string label_of(std::uint32_t version) {
    return fmt::format("quillomar-client-core/account-session/v{}", version);
}

std::optional<Secret32> key_from_environment() {
    const auto text = base::environment("QUILLOMAR_ACCOUNT_SESSION_KEY");
    if (!text) return std::nullopt;
    return Secret32(crypto::default_suite().transcript_hash(bytes_of(*text)));
}

/// Returns NetworkError if the file can't be read, and JsonError if it doesn't contain a valid key.
AccountResult<Secret32> read_key(const path& key_path) {
    auto text = base::read_text_file(key_path, kMaxFileSize);
    if (!text) return account_error(Kind::NetworkError, text.error().message());
    auto bytes = base::from_base64(base::trim(*text));
    if (!bytes) return account_error(Kind::JsonError, bytes.error());
    if (bytes->size() != Secret32::size())
        return account_error(Kind::JsonError, "invalid session key length");
    base::repair_secret_file_on_load(key_path, "account session key");
    return Secret32(std::span<const std::uint8_t, Secret32::size()>(*bytes));
}

/// Returns std::nullopt if there is no key yet. Retries if the key is invalid, because another process may be
/// writing it.
AccountResult<std::optional<Secret32>> existing_session_key(const path& key_path) {
    if (auto key = key_from_environment()) return key;
    if (verified_absent(key_path)) return std::nullopt;
    AccountResult<Secret32> key = read_key(key_path);
    for (int attempt = 1; attempt < kKeyAttempts && !key; ++attempt) {
        std::this_thread::sleep_for(kKeyRetryInterval);
        key = read_key(key_path);
    }
    if (!key) return fail(key.error());
    return *key;
}

/// Creates the key that all processes use. If another process was faster, returns that process's key.
AccountResult<Secret32> publish_session_key(const path& key_path) {
    Secret32 key;
    crypto::fill_random(key.mutable_view());
    const std::string text = base::to_base64(key.view());
    auto stored = base::store_new_secret(key_path, bytes_of(text), [](const base::IoError& refusal) {
        fmt::print(stderr,
                   "[Quillomar][account] hard link for session key refused ({}); falling back to exclusive "
                   "create\n",
                   refusal.message());
    });
    if (stored) return key;
    if (stored.error().error.kind() != base::IoErrorKind::AlreadyExists)
        return account_error(Kind::NetworkError, stored.error().message());
    TRY(auto published, existing_session_key(key_path));
    if (!published) return account_error(Kind::JsonError, "session key vanished while being published");
    return *published;
}

/// Returns the existing key, or creates one. Never replaces a key while a login exists that may be encrypted
/// with it.
AccountResult<Secret32> session_key_for_save(const path& login_path, const path& key_path) {
    auto existing = existing_session_key(key_path);
    if (existing && *existing) return **existing;
    if (!existing) {
        if (!verified_absent(login_path)) return fail(existing.error());
        fmt::print(stderr, "[Quillomar][account] replacing orphaned session key ({}); no session uses it\n",
                   existing.error().message());
        if (::unlink(key_path.c_str()) != 0 && errno != ENOENT)
            return account_error(Kind::NetworkError, base::IoError::last().message());
    }
    return publish_session_key(key_path);
}

AccountResult<std::string> sealed(const AccountSession& session, const Secret32& key) {
    crypto::Nonce nonce;
    crypto::fill_random(nonce);
    const Bytes ciphertext = crypto::aes_gcm_seal(key, nonce, bytes_of(label_of(kWrittenVersion)),
                                                  bytes_of(base::write_json(session)));
    return base::write_json(
        EncryptedSession{kWrittenVersion, base::to_base64(nonce), base::to_base64(ciphertext)}, 2);
}

/// Marks that logins of version 1 are no longer valid.
Outcome<AccountError> write_v2_only_marker(const path& v2_only_marker) {
    std::string why;
    if (verified_absent(v2_only_marker)) {
        if (auto stored = base::store_file(v2_only_marker, bytes_of("2")); !stored)
            why = stored.error().message();
    }
    if (why.empty() && !verified_absent(v2_only_marker)) return {};
    return account_error(Kind::SessionStoreInaccessible,
                         fmt::format("migration boundary {} not written ({})", v2_only_marker.string(), why));
}

std::optional<std::uint32_t> stored_version(const path& login_path) {
    const auto text = base::read_text_file(login_path, kMaxFileSize);
    const auto version = text ? base::read_json<EnvelopeVersion>(*text) : fail(std::string());
    return version ? std::optional(version->version) : std::nullopt;
}

}  // namespace

std::expected<std::optional<StoredSession>, UnreadableSession> read_stored_session_versioned(
    const path& login_path) {
    const auto damaged = [](std::string text) { return fail(UnreadableSession{std::move(text), true}); };
    const auto unreadable = [](std::string text) { return fail(UnreadableSession{std::move(text), false}); };

    const auto text = base::read_text_file(login_path, kMaxFileSize);
    if (!text && text.error().kind() == base::IoErrorKind::NotFound) return std::nullopt;
    if (!text && text.error().kind() == base::IoErrorKind::InvalidData)
        return damaged("envelope: " + text.error().message());
    if (!text) return unreadable("read: " + text.error().message());
    const auto version = base::read_json<EnvelopeVersion>(*text);
    if (!version) return damaged("envelope: " + version.error());
    if (version->version != 1 && version->version != kWrittenVersion) {
        const bool is_newer = version->version > kWrittenVersion;
        return fail(
            UnreadableSession{fmt::format("unknown envelope version {}", version->version), !is_newer});
    }
    const auto envelope = base::read_json<EncryptedSession>(*text);
    if (!envelope) return damaged("envelope: " + envelope.error());

    const auto nonce_bytes = base::from_base64(envelope->nonce);
    if (!nonce_bytes) return damaged("nonce: " + nonce_bytes.error());
    crypto::Nonce nonce;
    if (nonce_bytes->size() != nonce.size()) return damaged("nonce length");
    std::ranges::copy(*nonce_bytes, nonce.begin());
    const auto ciphertext = base::from_base64(envelope->ciphertext);
    if (!ciphertext) return damaged("ciphertext: " + ciphertext.error());

    const auto key_path = companion_path(login_path, kKeySuffix);
    const auto key = key_path ? existing_session_key(*key_path) : fail(key_path.error());
    if (!key) {
        const bool was_read = key.error().kind != Kind::NetworkError;
        return fail(UnreadableSession{"key: " + key.error().message(), was_read});
    }
    if (!*key) return damaged("key file missing");
    const auto plaintext =
        crypto::aes_gcm_open(**key, nonce, bytes_of(label_of(version->version)), *ciphertext);
    if (!plaintext) {
        // The key from the environment may be wrong, so the file isn't necessarily damaged.
        return fail(UnreadableSession{"decrypt failed (wrong key or damaged file)", !key_from_environment()});
    }
    auto session = base::read_json<AccountSession>(text_of(*plaintext));
    if (!session) return damaged("plaintext: " + session.error());
    const auto seed = base::read_json<LegacySeed>(text_of(*plaintext));
    if (!seed) return damaged("plaintext: " + seed.error());
    return StoredSession{*std::move(session), static_cast<int>(version->version),
                         seed->mfa_secret.has_value()};
}

Outcome<AccountError> write_login_file(const path& login_path, const AccountSession& session) {
    TRY(const path key_path, companion_path(login_path, kKeySuffix));
    TRY(const path v2_only_marker, companion_path(login_path, kV2OnlySuffix));
    TRY(const path tombstone, companion_path(login_path, kTombstoneSuffix));
    TRY(const Secret32 key, session_key_for_save(login_path, key_path));
    TRY(const std::string content, sealed(session, key));
    if (content.size() > kMaxFileSize)  // otherwise it couldn't be read again
        return account_error(Kind::NetworkError, base::IoError::os(EFBIG).message());

    // When a login of version 1 is replaced, the marker is written after the new login. Otherwise a crash in
    // between would lose the old login.
    const bool is_migration = stored_version(login_path) == 1;
    if (!is_migration) TRY_DO(write_v2_only_marker(v2_only_marker));
    // The logout marker must be removed before the new login is written, otherwise a crash in between would
    // invalidate the new login. The old login is removed first, because the marker has kept it invalid.
    if (session.has_token() && !verified_absent(tombstone)) {
        ::unlink(login_path.c_str());
        if (verified_absent(login_path)) ::unlink(tombstone.c_str());
    }
    if (auto stored = base::store_file(login_path, bytes_of(content)); !stored)
        return account_error(Kind::NetworkError, stored.error().message());
    if (is_migration) TRY_DO(write_v2_only_marker(v2_only_marker));

    if (::unlink(tombstone.c_str()) != 0 && errno != ENOENT) {
        fmt::print(stderr, "[Quillomar][account] logged-out tombstone not removed ({})\n",
                   base::IoError::last().message());
    }
    if (!session.has_token() || verified_absent(tombstone)) return {};
    return account_error(
        Kind::SessionStoreInaccessible,
        fmt::format("login saved, but the logout marker {} could not be removed; this login will "
                    "not survive a restart",
                    tombstone.string()));
}

}  // namespace quillomar::client

#include "app/shell/key_store.h"

#include <fmt/format.h>

#include <cstdlib>
#include <optional>

#include "base/clock.h"
#include "base/environment.h"
#include "crypto/aes_gcm.h"
#include "crypto/p256.h"
#include "transport/identity.h"

namespace quillomar::shell {
namespace {

using crypto::P256KeyPair;
using crypto::Secret32;

constexpr std::string_view kSealedFor = "quillomar-key-store-v1";

std::optional<std::filesystem::path> secret_file() {
    const auto folder = base::state_folder();
    return folder ? std::optional(*folder / "key_store.secret") : std::nullopt;
}

/// Returns true if the secret's file is damaged or can't be read by this user, for example because it belongs
/// to root. Such a file can't open any key.
bool is_unusable(const transport::IdentityError& error) {
    if (std::holds_alternative<transport::identity_error::WrongLength>(error)) return true;
    const auto* const unread = std::get_if<transport::identity_error::Io>(&error);
    return unread && (unread->error.kind() == base::IoErrorKind::PermissionDenied ||
                      unread->error.kind() == base::IoErrorKind::IsADirectory);
}

/// Returns the secret that seals new keys. If its file is unusable, renames the file and creates a new
/// secret.
std::expected<transport::DeviceIdentity, transport::IdentityError> secret_for_new_keys() {
    const std::filesystem::path file = secret_file().value();
    auto user = transport::DeviceIdentity::load_or_generate(file);
    if (user || !is_unusable(user.error())) return user;
    std::error_code failed;
    std::filesystem::rename(file, fmt::format("{}.damaged-{}", file.string(), base::unix_time_ms()), failed);
    return transport::DeviceIdentity::load_or_generate(file);
}

/// Returns the nonce followed by the encrypted private key.
Bytes seal(const Secret32& key, const Secret32& user_secret) {
    crypto::Nonce nonce;
    crypto::fill_random(nonce);
    Bytes blob;
    base::ByteWriter(blob).bytes(nonce).bytes(
        crypto::aes_gcm_seal(user_secret, nonce, bytes_of(kSealedFor), key.view()));
    return blob;
}

std::optional<P256KeyPair> open(ByteView blob) {
    const auto user = transport::DeviceIdentity::load(secret_file().value());
    if (!user) return std::nullopt;
    base::ByteReader reader(blob);
    const auto nonce = reader.array<std::tuple_size_v<crypto::Nonce>>();
    const auto key = crypto::aes_gcm_open(user->secret_key, nonce, bytes_of(kSealedFor), reader.rest());
    if (!key || key->size() != Secret32::size()) return std::nullopt;
    const Secret32 secret{std::span<const std::uint8_t, Secret32::size()>(*key)};
    const auto public_key = crypto::p256_public_from_secret(secret);
    return public_key ? std::optional(P256KeyPair{secret, *public_key}) : std::nullopt;
}

std::int32_t copy_to_caller(ByteView bytes, std::uint8_t** buffer, std::size_t* length) {
    if (!buffer || !length) return kKeyStoreFailed;
    auto* copy = static_cast<std::uint8_t*>(std::malloc(bytes.size()));
    if (!copy) return kKeyStoreFailed;
    std::ranges::copy(bytes, copy);
    *buffer = copy;
    *length = bytes.size();
    return kKeyStoreSuccess;
}

}  // namespace

KeyGuard key_guard() { return KeyGuard::SecretFile; }

void log_key_protection() {
    fmt::print(stderr,
               "[Quillomar][key-store] controller keys are protected in software, with the secret in {}\n",
               secret_file().value_or("(no home folder)").string());
}

}  // namespace quillomar::shell

using namespace quillomar;
using namespace quillomar::shell;

std::int32_t zq_se_available() { return secret_file() ? kKeyStoreSuccess : kKeyStoreUnavailable; }

std::int32_t zq_se_create(std::int32_t require_user_presence, std::uint8_t** key, std::size_t* key_length,
                          std::uint8_t** public_key, std::size_t* public_key_length) {
    if (zq_se_available() != kKeyStoreSuccess) return kKeyStoreUnavailable;
    if (require_user_presence != 0) return kKeyStoreFailed;  // this key store can't ask the user
    if (!public_key || !public_key_length) return kKeyStoreFailed;
    const auto user = secret_for_new_keys();
    if (!user) return kKeyStoreFailed;
    const P256KeyPair made = crypto::p256_keygen();
    if (const auto status = copy_to_caller(seal(made.secret, user->secret_key), key, key_length))
        return status;
    return copy_to_caller(made.public_key, public_key, public_key_length);
}

std::int32_t zq_se_public(const std::uint8_t* key, std::size_t key_length, std::uint8_t** public_key,
                          std::size_t* public_key_length) {
    if (zq_se_available() != kKeyStoreSuccess) return kKeyStoreUnavailable;
    if (!key || key_length == 0) return kKeyStoreBadArguments;
    const auto opened = open({key, key_length});
    return opened ? copy_to_caller(opened->public_key, public_key, public_key_length) : kKeyStoreFailed;
}

std::int32_t zq_se_ecdh(const std::uint8_t* key, std::size_t key_length, const std::uint8_t* peer_key,
                        std::size_t peer_key_length, std::uint8_t** secret, std::size_t* secret_length) {
    if (zq_se_available() != kKeyStoreSuccess) return kKeyStoreUnavailable;
    if (!key || key_length == 0 || !peer_key || peer_key_length == 0) return kKeyStoreBadArguments;
    const auto opened = open({key, key_length});
    if (!opened) return kKeyStoreFailed;
    const auto shared = crypto::p256_dh(opened->secret, {peer_key, peer_key_length});
    return shared ? copy_to_caller(shared->view(), secret, secret_length) : kKeyStoreFailed;
}

void zq_se_free(std::uint8_t* buffer, std::size_t length) {
    if (!buffer) return;
    if (static_cast<std::ptrdiff_t>(length) > 0) sodium_memzero(buffer, length);
    std::free(buffer);
}

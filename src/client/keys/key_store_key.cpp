/*
 * Creates, loads and uses P-256 keys through C functions of the app shell, which are searched for
 * by name in the running process. If a function is missing, the result is an error and not a
 * failure to start. A key is known by its blob, and the digest of the blob is its reference.
 * Creating and loading both end with verify(), which reads the public key from the key store
 * again. Buffers of the shell are copied into own types before they are freed.
 */
#include "client/keys/key_store_key.h"

#include <dlfcn.h>

#include "base/hex.h"
#include "platform/key_store.h"

namespace quillomar::client {
namespace {

using Error = transport::ControllerKeyCustodyError;

constexpr std::size_t kPublicKeyLen = std::tuple_size_v<crypto::P256PublicKey>;

template <typename Function>
Function* shell_function(const char* name) {
    // dlsym returns null for an unknown name, so each caller has to test the pointer before
    // calling it. RTLD_DEFAULT searches the program and its loaded libraries in the default order.
    return reinterpret_cast<Function*>(::dlsym(RTLD_DEFAULT, name));
}
// Takes both the type and the looked-up name from one identifier, so the two can't differ. The use
// in decltype doesn't make the linker require the function.
#define SHELL_FUNCTION(name) shell_function<decltype(name)>(#name)

/// A buffer that the app shell has allocated.
class ShellBuffer {
 public:
    ShellBuffer() = default;
    // A copy would free the same bytes a second time.
    ShellBuffer(const ShellBuffer&) = delete;
    ShellBuffer& operator=(const ShellBuffer&) = delete;
    ~ShellBuffer() {
        // The shell allocated the memory, so it must also be released by the shell's function, not
        // by the C++ runtime.
        const auto free = SHELL_FUNCTION(zq_se_free);
        if (bytes && free) free(bytes, length);
    }

    // An empty buffer means BackendUnavailable, while a wrong length gives the error that the
    // caller chose. The span points into the buffer and is valid only as long as this object.
    template <std::size_t N>
    std::expected<std::span<const std::uint8_t, N>, Error> view(Error wrong_length) const {
        if (!bytes || length == 0) return fail(Error::BackendUnavailable);
        if (length != N) return fail(wrong_length);
        return std::span<const std::uint8_t, N>(bytes, N);
    }

    std::uint8_t* bytes = nullptr;
    std::size_t length = 0;
};

// A status that isn't listed counts as DecryptAuthFailed, so an unexpected number is never taken
// for success.
Outcome<Error> outcome_of(std::int32_t status) {
    switch (status) {
        case kKeyStoreSuccess: return {};
        case kKeyStoreUnavailable: return fail(Error::BackendUnavailable);
        case kKeyStoreBadArguments: return fail(Error::BlobCorrupt);
        case kKeyStoreCancelled: return fail(Error::AuthCanceled);
        default: return fail(Error::DecryptAuthFailed);
    }
}

crypto::P256PublicKey point_of(std::span<const std::uint8_t, kPublicKeyLen> bytes) {
    crypto::P256PublicKey point;
    std::ranges::copy(bytes, point.begin());
    return point;
}

std::expected<crypto::P256PublicKey, Error> public_key_of(ByteView blob) {
    const auto read_public = SHELL_FUNCTION(zq_se_public);
    if (!read_public) return fail(Error::BackendUnavailable);
    ShellBuffer key;
    TRY_DO(outcome_of(read_public(blob.data(), blob.size(), &key.bytes, &key.length)));
    TRY(const auto point, key.view<kPublicKeyLen>(Error::ProvenanceMismatch));
    return point_of(point);
}

// Depends on the blob alone, so load() can check a reference before it passes the blob to the key
// store.
std::string reference_of(ByteView blob) {
    return "zq-se-datarep-sha256:" + base::to_hex(crypto::default_suite().transcript_hash(blob));
}

}  // namespace

ControllerHardwareStatus controller_hardware_availability() {
    const auto available = SHELL_FUNCTION(zq_se_available);
    // A missing function is reported as "check_failed", unlike a key store that answers but isn't
    // available.
    if (!available) return {false, "check_failed", "", "zq_se_available: BackendUnavailable"};
    if (available() != kKeyStoreSuccess) {
        return {false, "apple_no_secure_enclave", "", "SecureEnclave.isAvailable = false"};
    }
    const std::string backend(KeyStoreKey::kBackend);
    return {true, "available", backend, "hardware backend " + backend + " answered"};
}

std::expected<KeyStoreKey, Error> KeyStoreKey::create() {
    const auto create_key = SHELL_FUNCTION(zq_se_create);
    if (!create_key) return fail(Error::BackendUnavailable);
    ShellBuffer blob, public_key;
    TRY_DO(outcome_of(create_key(0, &blob.bytes, &blob.length, &public_key.bytes, &public_key.length)));
    if (!blob.bytes || blob.length == 0) return fail(Error::BackendUnavailable);
    TRY(const auto point, public_key.view<kPublicKeyLen>(Error::PlatformKeyMissingOrInvalidated));
    const ByteView bytes(blob.bytes, blob.length);
    // The blob is copied because the shell's buffer is freed on return.
    KeyStoreKey key(to_bytes(bytes), reference_of(bytes), point_of(point));
    TRY_DO(key.verify());
    return key;
}

std::expected<KeyStoreKey, Error> KeyStoreKey::load(const std::string& reference, Bytes blob) {
    // Comes first, so an altered or exchanged blob never reaches the key store.
    if (reference_of(blob) != reference) return fail(Error::ProvenanceMismatch);
    if (blob.empty()) return fail(Error::PlatformKeyMissingOrInvalidated);
    TRY(const auto point, public_key_of(blob));
    // This public key comes from the key store, not from a record. Whether it is the one used for
    // sealing is decided later by check_binding(), whose data includes it.
    KeyStoreKey key(std::move(blob), reference, point);
    TRY_DO(key.verify());
    return key;
}

Outcome<Error> KeyStoreKey::verify() const {
    const auto available = SHELL_FUNCTION(zq_se_available);
    if (!available) return fail(Error::BackendUnavailable);
    // At this point a key is already at hand, so a key store that isn't available counts as a
    // mismatch, not as BackendUnavailable.
    if (available() != kKeyStoreSuccess) return fail(Error::ProvenanceMismatch);
    TRY(const auto point, public_key_of(blob_));
    if (point != public_key_) return fail(Error::ProvenanceMismatch);
    return {};
}

std::expected<crypto::LockedSecret, Error> KeyStoreKey::agree(ByteView peer) const {
    const auto ecdh = SHELL_FUNCTION(zq_se_ecdh);
    if (!ecdh) return fail(Error::BackendUnavailable);
    ShellBuffer secret;
    TRY_DO(outcome_of(
        ecdh(blob_.data(), blob_.size(), peer.data(), peer.size(), &secret.bytes, &secret.length)));
    // The secret must have exactly the size of Secret32. It is copied into locked memory before
    // the buffer goes away.
    TRY(const auto shared, secret.view<crypto::Secret32::size()>(Error::DecryptAuthFailed));
    return lock_secret(crypto::Secret32(shared));
}

std::expected<crypto::LockedSecret, Error> lock_secret(crypto::Secret32 secret) {
    auto locked = crypto::LockedSecret::new_from_mut(secret.mutable_view());
    // There is no fallback to ordinary memory: if locking fails, the caller gets an error and no
    // secret.
    if (!locked) return fail(Error::MemoryLockFailed);
    return *std::move(locked);
}

}  // namespace quillomar::client

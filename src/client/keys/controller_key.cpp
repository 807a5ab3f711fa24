/*
 * Creates, re-encrypts and loads Ed25519 signing keys whose seed is stored only in encrypted form,
 * under a P-256 key of the key store. Creating and migrating end in the same routine, which seals
 * the seed and checks its own result. Loading decodes the blob, loads the key store key it
 * contains and checks that record, blob and key belong together. The loaded object decrypts the
 * seed again for each signature. Its ticket is checked on loading, when a signature begins and
 * once more just before signing.
 */
#include "client/keys/controller_key.h"

#include "base/hex.h"

namespace quillomar::client {
namespace {

using crypto::LockedSecret;
using crypto::Secret32;
using Error = transport::ControllerKeyCustodyError;

// Listed only so that SealedKey::load() can refuse it with InsecureBackendDisabled. An unknown
// name gets BackendUnavailable.
constexpr std::string_view kInsecureTestBackend = "software_insecure_test";
constexpr std::string_view kIosEnclaveBackend = "ios_secure_enclave_sealed";

// Joins the allowed characters of the label, a hyphen and 32 random hex digits. "My laptop (new)"
// gives "Mylaptopnew-" and the digits, while a label without allowed characters gives
// "controller-" and the digits. Because of the random part, equal labels still lead to different
// ids.
std::string key_id(std::string_view label) {
    constexpr std::size_t kMaxLabelLength = 48;
    constexpr std::string_view kAllowed = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_-";
    std::string id;
    std::ranges::copy_if(label, std::back_inserter(id),
                         [&](char c) { return kAllowed.find(c) != std::string_view::npos; });
    // Cutting after the filter means that dropped characters don't count towards the 48. Only
    // ASCII is left by then, so the cut can't split a multi-byte character.
    id.resize(std::min(id.size(), kMaxLabelLength));
    if (id.empty()) id = "controller";
    std::array<std::uint8_t, 16> random;
    crypto::fill_random(random);
    return id + "-" + base::to_hex(random);
}

// Used both for sealing and after decryption, so that the two canonical keys can be compared byte
// for byte.
std::expected<crypto::CanonicalPublicKey, Error> canonical_key_of(const Secret32& seed) {
    const auto key = canonical::canonical_pubkey_bytes(
        canonical::kEd25519Algorithm, crypto::default_suite().ed25519_public_from_secret(seed));
    if (!key) return fail(Error::InvalidCanonicalPubkey);
    return *key;
}

/// Encrypts the seed with a new key of the key store. Checks that the result can be decoded later.
std::expected<StoredControllerKey, Error> store(const std::string& account_id, const std::string& id,
                                                const Secret32& seed) {
    TRY(const KeyStoreKey guard, KeyStoreKey::create());
    TRY(const crypto::CanonicalPublicKey canonical_key, canonical_key_of(seed));
    // The record has to be complete before seal() runs, because the account, id, public key,
    // digest and creation time go into the data to which the ciphertext is bound. Changing one of
    // them afterwards makes check_binding() fail.
    StoredControllerKey stored{
        .record = {.account_id = account_id,
                   .controller_key_id = id,
                   .key_storage_backend = std::string(KeyStoreKey::kBackend),
                   .non_exportable_private_key_ref = guard.reference(),
                   .controller_pubkey_digest = crypto::default_suite().transcript_hash(canonical_key),
                   .created_at_ms = base::unix_time_ms(),
                   .canonical_controller_pubkey = canonical_key},
        .sealed_blob = {}};
    TRY(const SealedControllerSeedBlob blob, SealedControllerSeedBlob::seal(seed, stored.record, guard));
    stored.sealed_blob = blob.encode();
    // This compares the decoded blob with the record and the key but doesn't decrypt the seed, so
    // it makes no call to agree(), which may ask the user for confirmation.
    TRY(const SealedControllerSeedBlob again, SealedControllerSeedBlob::decode(stored.sealed_blob));
    TRY_DO(again.check_binding(stored.record, guard));
    return stored;
}

/// A stored key whose counterpart in the key store is available and matches.
struct SealedKey {
    LocalControllerKeyRecord record;
    SealedControllerSeedBlob blob;
    KeyStoreKey guard;

    // The backend name is checked before the blob is decoded or the key store is asked. The seed
    // stays encrypted here, so a damaged ciphertext is noticed only by unseal().
    static std::expected<SealedKey, Error> load(const StoredControllerKey& stored) {
        const std::string& backend = stored.record.key_storage_backend;
        if (backend == kInsecureTestBackend) return fail(Error::InsecureBackendDisabled);
        // A record with the iOS name passes this test but not check_binding(), which accepts only
        // KeyStoreKey::kBackend and returns ProvenanceMismatch.
        if (backend != KeyStoreKey::kBackend && backend != kIosEnclaveBackend) {
            return fail(Error::BackendUnavailable);
        }
        TRY(SealedControllerSeedBlob blob, SealedControllerSeedBlob::decode(stored.sealed_blob));
        TRY(KeyStoreKey guard,
            KeyStoreKey::load(stored.record.non_exportable_private_key_ref, blob.platform_key_blob));
        TRY_DO(blob.check_binding(stored.record, guard));
        return SealedKey{stored.record, std::move(blob), std::move(guard)};
    }

    // Checks the binding again, since the key store may have changed after loading. The seed is
    // returned only if the public key derived from it equals the one in the record and has the
    // recorded digest.
    std::expected<LockedSecret, Error> unseal() const {
        TRY_DO(blob.check_binding(record, guard));
        TRY(LockedSecret seed, blob.open(guard));
        TRY(const crypto::CanonicalPublicKey key, canonical_key_of(*seed));
        if (key != record.canonical_controller_pubkey ||
            crypto::default_suite().transcript_hash(key) != record.controller_pubkey_digest) {
            return fail(Error::DigestMismatch);
        }
        return seed;
    }
};

// Keeps the encrypted key and the ticket between signatures, not the decrypted seed. The sessions
// are held by reference and must outlive this object.
class HardwareSealedControllerKey : public ControllerKeyCustody {
 public:
    HardwareSealedControllerKey(SealedKey key, std::uint64_t ticket, SigningSessions& sessions)
        : key_(std::move(key)), ticket_(ticket), sessions_(sessions) {}

    const crypto::CanonicalPublicKey& canonical_pubkey_bytes() const override {
        return key_.record.canonical_controller_pubkey;
    }

 private:
    Result sign_as_given(ByteView bytes) const override {
        // Comes before unseal(), so that a revoked ticket fails without a question to the user.
        // The result must live until the end of the method, because shut_down() uses it to tell
        // that a signature is still being made.
        const auto signing = sessions_.begin(ticket_);
        if (!signing) return fail(Error::AuthCanceled);
        TRY(const LockedSecret seed, key_.unseal());
        // The ticket may have been revoked while the user was confirming.
        if (!sessions_.is_current(ticket_)) return fail(Error::AuthCanceled);
        return crypto::default_suite().ed25519_sign(*seed, bytes);
    }

    SealedKey key_;
    std::uint64_t ticket_;
    SigningSessions& sessions_;
};

}  // namespace

std::expected<StoredControllerKey, Error> generate_controller_key(const std::string& account_id,
                                                                  std::string_view label) {
    Secret32 random;
    // These random bytes are the Ed25519 seed itself. The public key is derived from them in
    // store().
    crypto::fill_random(random.mutable_view());
    TRY(const LockedSecret seed, lock_secret(random));
    return store(account_id, key_id(label), *seed);
}

std::expected<StoredControllerKey, Error> migrate_controller_key_to_session_custody(
    const StoredControllerKey& stored) {
    // Has to be refused here, because SealedKey::load() would let this name pass its own backend
    // check.
    if (stored.record.key_storage_backend == kIosEnclaveBackend) return fail(Error::BackendUnavailable);
    TRY(const SealedKey old, SealedKey::load(stored));
    TRY(const LockedSecret seed, old.unseal());
    // Account, id and seed stay the same, while the key store key, its reference and the creation
    // time are new. The caller's stored key isn't changed.
    return store(old.record.account_id, old.record.controller_key_id, *seed);
}

std::expected<std::unique_ptr<ControllerKeyCustody>, Error> load_controller_key_for_session(
    const StoredControllerKey& stored, std::uint64_t ticket, SigningSessions& sessions) {
    // Refuses an old ticket before the key store is used. The loaded key keeps this ticket for
    // good, so after a revocation it must be loaded again with a new one.
    if (!sessions.is_current(ticket)) return fail(Error::AuthCanceled);
    TRY(SealedKey key, SealedKey::load(stored));
    return std::make_unique<HardwareSealedControllerKey>(std::move(key), ticket, sessions);
}

}  // namespace quillomar::client

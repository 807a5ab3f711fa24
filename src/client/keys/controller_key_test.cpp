/*
 * Follows stored controller keys through creation, loading, signing, migration, alteration and the
 * end of their ticket, using a key store made for tests. The fixture creates one stored key for
 * each test, and its helper loads a key, signs with it and reports the first error. The expected
 * errors also fix the order in which the checks run, so moving a check in the code can break these
 * tests.
 */
#include "client/keys/controller_key.h"

#include <gtest/gtest.h>

#include "base/thread.h"
#include "client/keys/content_key_wrap.h"
#include "client/testing/key_store.h"

namespace quillomar::client {
namespace {

using Error = transport::ControllerKeyCustodyError;

// The order of the members matters: they are initialized from top to bottom, and generating the
// stored key needs the key store that comes with home.
struct ControllerKey : ::testing::Test {
    testing::HomeWithKeyStore home;
    SigningSessions sessions;
    const StoredControllerKey stored = generate_controller_key("account-1", "My laptop (new)").value();

    // Asks for the ticket at the time of the call, so a key loaded after a revocation gets the new
    // ticket.
    auto load(const StoredControllerKey& key) {
        return load_controller_key_for_session(key, sessions.ticket(), sessions);
    }
    // Signing is needed as well as loading, because loading doesn't decrypt anything. A changed
    // ciphertext, for example, loads without an error.
    std::optional<Error> fault_of(const StoredControllerKey& key) {
        const auto custody = load(key);
        if (!custody) return custody.error();
        const auto signature = (*custody)->sign(bytes_of("preimage"));
        return signature ? std::nullopt : std::optional(signature.error());
    }
};

TEST_F(ControllerKey, CanSignAfterBeingStored) {
    EXPECT_TRUE(stored.record.controller_key_id.starts_with("Mylaptopnew-"));
    // "Mylaptopnew-" has 12 characters, and the 16 random bytes give 32 hex digits.
    EXPECT_EQ(stored.record.controller_key_id.size(), 12u + 32u);
    const auto custody = load(stored);
    ASSERT_TRUE(custody);
    const auto signature = (*custody)->sign(bytes_of("preimage"));
    ASSERT_TRUE(signature);
    EXPECT_TRUE(
        crypto::default_suite().ed25519_verify((*custody)->public_key(), bytes_of("preimage"), *signature));
    EXPECT_EQ((*custody)->controller_pubkey_digest(), stored.record.controller_pubkey_digest);
}

/// All later versions must be able to load keys that are stored today.
TEST_F(ControllerKey, StorageFormatIsStable) {
    using namespace std::string_view_literals;
    const SealedControllerSeedBlob blob{.algorithm = 1,
                                        .ciphertext = Bytes(16, 'c'),
                                        .wrapped_content_key = Bytes(2, 'w'),
                                        .associated = Bytes(1, 'a'),
                                        .platform_key_blob = Bytes(3, 'p')};
    // After the eight bytes of the magic come version and algorithm with two bytes each, then
    // fields with a four-byte length in front, highest byte first. \x1b is 27, the length of the
    // label. The literal is split there because the "a" that follows would otherwise count as
    // another hex digit. The suffix sv keeps the zero bytes.
    EXPECT_EQ(text_of(blob.encode()),
              "ZQCKSB1\0\0\1\0\1\0\0\0\x1b"
              "attacker-controlled-ignored\0\0\0\xc\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\x10"
              "cccccccccccccccc\0\0\0\2ww\0\0\0\1"
              "a\0\0\0\3ppp"sv);

    // Only the start is compared, since the key id that follows the account is partly random. \x1c
    // is 28, the length of both fixed texts.
    const Bytes bound = SealedControllerSeedBlob::decode(stored.sealed_blob)->associated;
    EXPECT_TRUE(
        text_of(bound).starts_with("\0\0\0\x1cZQ-controller-custody-aad-v1\0\1\0\1"
                                   "\0\0\0\x1c"
                                   "aes-256-gcm+canonical-aad-v1\0\0\0\x9"
                                   "account-1"sv));
}

TEST_F(ControllerKey, MigrationKeepsTheIdentity) {
    const auto migrated = migrate_controller_key_to_session_custody(stored);
    ASSERT_TRUE(migrated);
    EXPECT_EQ(migrated->record.controller_key_id, stored.record.controller_key_id);
    EXPECT_EQ(migrated->record.canonical_controller_pubkey, stored.record.canonical_controller_pubkey);
    // A different reference shows that a new key of the key store encrypts the seed.
    EXPECT_NE(migrated->record.non_exportable_private_key_ref, stored.record.non_exportable_private_key_ref);
    EXPECT_EQ(fault_of(*migrated), std::nullopt);
}

TEST_F(ControllerKey, AnyChangeInvalidatesTheStoredKey) {
    // Changes copies of the record and the decoded blob, encodes the blob again and returns the
    // error that results, so stored itself stays intact for the next case.
    const auto altered = [&](auto&& alter) {
        StoredControllerKey key = stored;
        SealedControllerSeedBlob blob = SealedControllerSeedBlob::decode(key.sealed_blob).value();
        alter(key.record, blob);
        key.sealed_blob = blob.encode();
        return fault_of(key);
    };
    using Record = LocalControllerKeyRecord&;
    using Blob = SealedControllerSeedBlob&;
    // Shows that decoding and encoding alone do no harm, so the errors below come from the
    // changes.
    EXPECT_EQ(altered([](Record, Blob) {}), std::nullopt);
    EXPECT_EQ(altered([](Record record, Blob) { ++record.created_at_ms; }), Error::ProvenanceMismatch);
    EXPECT_EQ(altered([](Record record, Blob) { record.account_id = "account-2"; }),
              Error::ProvenanceMismatch);
    // Fails in KeyStoreKey::load(), where the digest of the key's blob no longer equals the
    // reference.
    EXPECT_EQ(altered([](Record record, Blob) { record.non_exportable_private_key_ref.back() ^= 1; }),
              Error::ProvenanceMismatch);
    EXPECT_EQ(altered([](Record record, Blob) { record.key_storage_backend = "software_insecure_test"; }),
              Error::InsecureBackendDisabled);
    EXPECT_EQ(altered([](Record record, Blob) { record.key_storage_backend = "ios_secure_enclave_sealed"; }),
              Error::ProvenanceMismatch);
    EXPECT_EQ(altered([](Record record, Blob) { record.key_storage_backend = "another"; }),
              Error::BackendUnavailable);
    EXPECT_EQ(altered([](Record, Blob blob) { blob.algorithm = 2; }), Error::AlgorithmMismatch);
    EXPECT_EQ(altered([](Record, Blob blob) { blob.ciphertext.front() ^= 1; }), Error::DecryptAuthFailed);
    EXPECT_EQ(altered([](Record, Blob blob) { blob.wrapped_content_key.push_back(0); }), Error::BlobCorrupt);
    EXPECT_EQ(altered([](Record, Blob blob) { blob.wrapped_content_key.back() ^= 1; }),
              Error::DecryptAuthFailed);
    // The nonce isn't part of the bound data, so loading succeeds and only the decryption fails.
    EXPECT_EQ(altered([](Record, Blob blob) { blob.nonce[0] ^= 1; }), Error::DecryptAuthFailed);

    // The stored key is unchanged here. Only the key store of the test differs, as it depends on
    // HOME.
    home.environment().set("HOME", home.folder() / "another");
    EXPECT_EQ(fault_of(stored), Error::DecryptAuthFailed) << "on another computer";
}

TEST_F(ControllerKey, BlobHasOnlyOneValidEncoding) {
    const Bytes& whole = stored.sealed_blob;
    // A blob cut exactly before platform_key_blob still decodes, with that field empty. Each other
    // cut must be refused.
    for (std::size_t length = 0; length < whole.size(); ++length) {
        const auto blob = SealedControllerSeedBlob::decode(ByteView(whole).first(length));
        EXPECT_TRUE(!blob || blob->platform_key_blob.empty()) << length;
    }
    Bytes longer = whole;
    longer.push_back(0);
    Bytes newer = whole;
    // Bytes 8 and 9 hold the format version, right after the magic, so this turns version 1 into
    // 2.
    newer[9] = 2;
    EXPECT_FALSE(SealedControllerSeedBlob::decode(longer));
    EXPECT_FALSE(SealedControllerSeedBlob::decode(newer));
}

TEST_F(ControllerKey, OldTicketCantSign) {
    const auto before = load(stored);
    // Revokes the ticket that the first loaded key holds. Its stored form remains usable with a
    // new ticket.
    sessions.forget_unlocked_keys();
    EXPECT_EQ((*before)->sign(bytes_of("x")).error(), Error::AuthCanceled);
    const auto after = load(stored);
    EXPECT_TRUE((*after)->sign(bytes_of("x")));

    // Holding this result stands for a signature in progress, so shut_down() can't finish until it
    // is reset. After the shutdown even loading fails.
    auto signing = sessions.begin(sessions.ticket());
    EXPECT_FALSE(sessions.shut_down(0s)) << "a signature is still being made";
    signing.reset();
    EXPECT_TRUE(sessions.shut_down(2s));
    EXPECT_EQ((*after)->sign(bytes_of("x")).error(), Error::AuthCanceled);
    EXPECT_EQ(load(stored).error(), Error::AuthCanceled);
}

}  // namespace
}  // namespace quillomar::client

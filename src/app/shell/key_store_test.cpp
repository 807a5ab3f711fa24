#include "app/shell/key_store.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>

#include "base/bytes.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"
#include "crypto/p256.h"

namespace quillomar::shell {
namespace {

/// The output of a call.
struct Buffer {
    std::uint8_t* bytes = nullptr;
    std::size_t length = 0;

    Buffer() = default;
    Buffer(const Buffer&) = delete;
    Buffer& operator=(const Buffer&) = delete;
    ~Buffer() { zq_se_free(bytes, length); }
    ByteView view() const { return {bytes, length}; }
};

struct KeyStore : ::testing::Test {
    KeyStore() { environment.set("HOME", home.path()); }

    std::int32_t create(Buffer& key, Buffer& public_key) {
        return zq_se_create(0, &key.bytes, &key.length, &public_key.bytes, &public_key.length);
    }
    std::int32_t read_public(ByteView key) {
        Buffer public_key;
        return zq_se_public(key.data(), key.size(), &public_key.bytes, &public_key.length);
    }
    std::int32_t agree(ByteView key, ByteView peer, Buffer& secret) {
        return zq_se_ecdh(key.data(), key.size(), peer.data(), peer.size(), &secret.bytes, &secret.length);
    }

    testing::TemporaryFolder home;
    testing::ScopedEnvironment environment;
};

TEST_F(KeyStore, AgreesOnASecretWithAPeer) {
    Buffer key, public_key, again, secret;
    ASSERT_EQ(create(key, public_key), kKeyStoreSuccess);
    EXPECT_EQ(zq_se_public(key.bytes, key.length, &again.bytes, &again.length), kKeyStoreSuccess);
    EXPECT_TRUE(std::ranges::equal(again.view(), public_key.view()));

    const auto peer = crypto::p256_keygen();
    ASSERT_EQ(agree(key.view(), peer.public_key, secret), kKeyStoreSuccess);
    EXPECT_TRUE(std::ranges::equal(secret.view(), crypto::p256_dh(peer.secret, public_key.view())->view()));

    const auto secret_file = home / ".quillomar/key_store.secret";
    EXPECT_EQ(std::filesystem::status(secret_file).permissions(),
              std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
}

TEST_F(KeyStore, RejectsDamagedKeysAndKeysOfOtherUsers) {
    Buffer key, public_key, other_key, other_public_key, secret;
    ASSERT_EQ(create(key, public_key), kKeyStoreSuccess);
    const auto peer = crypto::p256_keygen().public_key;

    Bytes damaged = to_bytes(key.view());
    damaged[20] ^= 1;
    EXPECT_EQ(read_public(damaged), kKeyStoreFailed);
    EXPECT_EQ(read_public(Bytes{1}), kKeyStoreFailed);
    EXPECT_EQ(agree(key.view(), ByteView(peer).first(33), secret), kKeyStoreFailed);

    environment.set("HOME", home / "other");
    EXPECT_EQ(read_public(key.view()), kKeyStoreFailed) << "the other user has no secret yet";
    ASSERT_EQ(create(other_key, other_public_key), kKeyStoreSuccess);
    EXPECT_EQ(agree(key.view(), peer, secret), kKeyStoreFailed);
}

TEST_F(KeyStore, ReplacesADamagedSecretWithTheNextKey) {
    Buffer old_key, old_public_key, key, public_key;
    ASSERT_EQ(create(old_key, old_public_key), kKeyStoreSuccess);
    const auto secret_file = home / ".quillomar/key_store.secret";
    std::filesystem::resize_file(secret_file, 5);
    EXPECT_EQ(read_public(old_key.view()), kKeyStoreFailed);
    EXPECT_EQ(std::filesystem::file_size(secret_file), 5) << "only a new key needs a new secret";

    ASSERT_EQ(create(key, public_key), kKeyStoreSuccess);
    EXPECT_EQ(read_public(key.view()), kKeyStoreSuccess);
    const std::filesystem::directory_iterator files(home / ".quillomar");
    EXPECT_TRUE(std::any_of(begin(files), end(files), [](const auto& file) {
        return file.path().filename().string().starts_with("key_store.secret.damaged-") &&
               file.file_size() == 5;
    }));
}

TEST_F(KeyStore, ReplacesAnUnreadableSecretWithTheNextKey) {
    std::filesystem::create_directories(home / ".quillomar/key_store.secret");  // root can read any file
    Buffer key, public_key;
    ASSERT_EQ(create(key, public_key), kKeyStoreSuccess);
    EXPECT_EQ(read_public(key.view()), kKeyStoreSuccess);
}

TEST_F(KeyStore, ReturnsAStatusForInvalidArguments) {
    Buffer key, public_key, secret;
    EXPECT_EQ(read_public({}), kKeyStoreBadArguments);
    ASSERT_EQ(create(key, public_key), kKeyStoreSuccess);
    EXPECT_EQ(agree(key.view(), {}, secret), kKeyStoreBadArguments);
    Buffer unused;
    EXPECT_EQ(zq_se_create(0, &unused.bytes, &unused.length, nullptr, nullptr), kKeyStoreFailed);
    EXPECT_EQ(zq_se_create(1, &unused.bytes, &unused.length, &secret.bytes, &secret.length), kKeyStoreFailed);
    EXPECT_EQ(zq_se_public(key.bytes, key.length, nullptr, nullptr), kKeyStoreFailed);

    environment.unset("HOME");
    EXPECT_EQ(zq_se_available(), kKeyStoreUnavailable);
    EXPECT_EQ(read_public({}), kKeyStoreUnavailable);
    zq_se_free(nullptr, 5);
}

}  // namespace
}  // namespace quillomar::shell

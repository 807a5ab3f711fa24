/*
 * Checks that a host key is created once, reused afterwards and never replaced when it can't be
 * read. Each test works on `host.key` in the directory that `state` provides. The failure cases
 * check the user's message and also that the disk is left as it was.
 */
#include "host/trust/host_identity.h"

#include <gmock/gmock.h>

#include "host/trust/testing/account.h"

namespace quillomar::host {
namespace {

namespace fs = std::filesystem;
using ::testing::HasSubstr;

class HostIdentity : public ::testing::Test {
 protected:
    testing::HostState state;
    // Initialized from `state`, so it must be declared after it.
    fs::path key = state.file("host.key");
};

TEST_F(HostIdentity, IsCreatedOnceAndStored) {
    transport::DeviceIdentity identity = load_host_identity().value();
    EXPECT_EQ(identity.key_path, key);
    EXPECT_EQ(load_host_identity()->device_id, identity.device_id);
    EXPECT_EQ(loaded_host_identity()->host_id, identity.device_id);
    EXPECT_EQ(loaded_host_identity()->public_key, identity.public_key);
}

TEST_F(HostIdentity, UnreadableIdentityIsNeverReplaced) {
    state.write("host.key", "damaged");
    EXPECT_EQ(load_host_identity().error(), "host key " + key.string() +
                                                " exists but could not be loaded: device key file has wrong "
                                                "length: 7 (expected 32) (not generating "
                                                "a new key: that would change this host's id)");
    // Still the 7 bytes of "damaged"; a generated key would have 32.
    EXPECT_EQ(fs::file_size(key), 7U);

    // Simulates that the volume with the key isn't mounted.
    fs::remove(key);
    // The link itself exists though its target doesn't, so this must not count as an absent key.
    // The check below shows that nothing was created at the target.
    fs::create_symlink(state.home / "volume" / "host.key", key);
    EXPECT_THAT(load_host_identity().error(), HasSubstr("dangling symlink"));
    EXPECT_FALSE(fs::exists(state.home / "volume"));

    state.environment.unset("HOME");
    EXPECT_EQ(load_host_identity().error(), "could not resolve $HOME for identity directory");
}

}  // namespace
}  // namespace quillomar::host

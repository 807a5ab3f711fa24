#include "host/files/file_access.h"

#include <gmock/gmock.h>

#include "base/hex.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::host {
namespace {

TEST(FileAccess, FollowsTheEnvironment) {
    const testing::TemporaryFolder folder;
    const auto guest = AdmissionIdentity::password();
    crypto::Ed25519PublicKey key;
    key.fill(0xAB);
    const auto controller = AdmissionIdentity::controller(key);
    std::string listed;
    for (int i = 0; i < 32; ++i) listed += "Ab";
    const std::string root = "docs=" + folder.path().string();

    struct Case {
        std::string controllers, root;
        AdmissionIdentity identity;
        std::string expected;
    };
    const Case cases[] = {
        {" , " + listed + " ,", root, controller, "docs"},
        {listed, root, guest, "nothing"},
        {" , ", "malformed", controller, "nothing"},
        {listed, "malformed", controller, "QUILLOMAR_FILE_ROOT must use token=/absolute/path"},
        {listed, "=" + folder.path().string(), controller, R"(open file root: InvalidRootToken(""))"},
        {listed, "docs=", controller, "open file root: EmptyRootPath"},
        {listed, "docs=/no/such/folder", controller, "nothing"},
    };
    for (const Case& c : cases) {
        testing::ScopedEnvironment environment;
        environment.set("QUILLOMAR_FILE_CONTROLLERS", c.controllers);
        environment.set("QUILLOMAR_FILE_ROOT", c.root);
        const auto access = FileAccess::from_environment(c.identity);
        EXPECT_EQ(!access ? access.error() : access->root ? access->token : "nothing", c.expected);
        EXPECT_FALSE(access && access->may_write());
    }

    testing::ScopedEnvironment environment;
    environment.set("QUILLOMAR_FILE_ROOT", root);
    ::testing::internal::CaptureStderr();
    EXPECT_FALSE(FileAccess::from_environment(controller)->root);
    EXPECT_THAT(::testing::internal::GetCapturedStderr(), ::testing::HasSubstr(base::to_hex(key)));

    environment.set("QUILLOMAR_FILE_CONTROLLERS", listed);
    environment.set("QUILLOMAR_FILE_WRITE_CONTROLLERS", listed);
    environment.set("QUILLOMAR_FILE_ROOT_WRITABLE", "yes");
    environment.set("QUILLOMAR_FILE_INBOUND_ACCEPT", "True");
    EXPECT_FALSE(FileAccess::from_environment(controller)->may_write());
    environment.set("QUILLOMAR_FILE_INBOUND_ACCEPT", "1");
    EXPECT_TRUE(FileAccess::from_environment(controller)->may_write());
}

}  // namespace
}  // namespace quillomar::host

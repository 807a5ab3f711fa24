#include "transport/identity.h"

#include <fstream>
#include <thread>

#include "base/testing/temporary_folder.h"
#include "crypto/identifiers.h"

namespace quillomar::transport {
namespace {

namespace fs = std::filesystem;

void write(const fs::path& path, std::string_view content) {
    std::ofstream(path, std::ios::binary) << content;
}

std::string read(const fs::path& path) {
    std::ifstream stream(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
}

TEST(DeviceIdentity, LoadsAKeyWithAndWithoutItsNewline) {
    testing::TemporaryFolder folder;
    for (char last : {'k', '\n'}) {
        std::string key = std::string(31, 'k') + last;
        write(folder / "bare", key);
        write(folder / "line", key + "\n");
        DeviceIdentity identity = DeviceIdentity::load(folder / "bare").value();
        EXPECT_EQ(DeviceIdentity::load(folder / "line")->device_id, identity.device_id);
        EXPECT_EQ(identity.device_id, crypto::derive_device_id_hex(identity.public_key));
        EXPECT_EQ(identity.key_path, folder / "bare");
        EXPECT_EQ(fs::status(folder / "bare").permissions(), fs::perms(0600));
    }
}

TEST(DeviceIdentity, ReportsWhyAKeyCantBeLoadedAndKeepsTheFile) {
    testing::TemporaryFolder folder;
    struct Case {
        std::string content;
        int length;
    };
    for (const Case& c : {Case{"", 0}, {std::string(31, 'k'), 31}, {std::string(33, 'k') + "\n", 33}}) {
        write(folder / "key", c.content);
        auto identity = DeviceIdentity::load_or_generate(folder / "key");
        ASSERT_FALSE(identity);
        EXPECT_EQ(message(identity.error()),
                  "device key file has wrong length: " + std::to_string(c.length) + " (expected 32)");
        EXPECT_EQ(read(folder / "key"), c.content);
    }
    EXPECT_EQ(message(DeviceIdentity::load(folder / "missing").error()),
              "identity io error: No such file or directory (os error 2)");
    EXPECT_TRUE(message(DeviceIdentity::load_or_generate(folder / "key" / "below a file").error())
                    .starts_with("identity io error: "));
}

TEST(DeviceIdentity, ConcurrentCallsCreateOnlyOneKey) {
    testing::TemporaryFolder folder;
    fs::path path = folder / "new" / "folders" / "device.key";
    std::vector<std::string> ids(8);
    std::vector<std::thread> threads;
    threads.reserve(ids.size());
    for (std::string& id : ids) {
        threads.emplace_back([&id, &path] { id = DeviceIdentity::load_or_generate(path).value().device_id; });
    }
    for (std::thread& thread : threads) thread.join();
    std::string on_disk = DeviceIdentity::load(path)->device_id;
    for (const std::string& id : ids) EXPECT_EQ(id, on_disk);
    EXPECT_EQ(read(path).size(), 33U);
    EXPECT_EQ(fs::status(path).permissions(), fs::perms(0600));
}

}  // namespace
}  // namespace quillomar::transport

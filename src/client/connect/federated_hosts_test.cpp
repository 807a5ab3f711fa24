#include "client/connect/federated_hosts.h"

#include <gmock/gmock.h>

#include "base/stored_file.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"
#include "transport/testing/keys.h"

namespace quillomar::client {
namespace {

using ::testing::HasSubstr;

class FedExpectationsTest : public ::testing::Test {
 protected:
    FedExpectationsTest() { environment_.set("QUILLOMAR_FED_EXPECTATION_PATH", path_.string()); }

    std::string stored() const { return base::read_text_file(path_, FedPinFile::kMaxLen).value_or(""); }
    void store(const std::string& text) const { ASSERT_TRUE(base::store_file(path_, bytes_of(text))); }
    /// Returns what another process would find.
    static std::optional<bool> found(const std::string& host_id, const crypto::Secret32& key) {
        return FederatedHosts().is_federated(host_id, key);
    }

    testing::TemporaryFolder folder_;
    testing::ScopedEnvironment environment_;
    const std::filesystem::path path_ = folder_ / "new" / "pins.json";
    const crypto::Secret32 alice_ = testing::seed(1), bob_ = testing::seed(2);
};

TEST_F(FedExpectationsTest, FederatedHostIsRememberedAcrossProcesses) {
    FederatedHosts expectations;
    expectations.record("a", false, alice_);
    expectations.record("b", true, alice_);
    expectations.record("b", false, alice_);
    EXPECT_EQ(found("a", alice_), false);
    EXPECT_EQ(found("b", alice_), true);
    EXPECT_EQ(found("c", alice_), std::nullopt);
    EXPECT_EQ(found("b", bob_), std::nullopt) << "the pin belongs to another controller";

    FederatedHosts().record("b", false, bob_);
    EXPECT_EQ(found("b", alice_), true);
    EXPECT_EQ(found("b", bob_), false);
    EXPECT_EQ(expectations.is_federated("b", alice_), true);
}

TEST_F(FedExpectationsTest, IgnoresTamperedPins) {
    FederatedHosts().record("a", true, alice_);
    FederatedHosts().record("b", true, alice_);
    std::string text = stored();
    const std::size_t at = text.find("true");
    store(text.replace(at, 4, "false"));
    EXPECT_EQ(found("a", alice_), std::nullopt);
    EXPECT_EQ(found("b", alice_), true);
}

TEST_F(FedExpectationsTest, NeverReplacesAnUnreadableFile) {
    for (const std::string text : {"", "{}", "{\"version\":4,\"identities\":{}}", "no JSON"}) {
        store(text);
        FederatedHosts expectations;
        ::testing::internal::CaptureStderr();
        expectations.record("a", true, alice_);
        EXPECT_EQ(::testing::internal::GetCapturedStderr(),
                  "fed_expectations: persist failed (kept in-proc, will retry): fed_expectations: existing "
                  "store unreadable; refusing to replace it\n");
        EXPECT_EQ(stored(), text);
        EXPECT_EQ(expectations.is_federated("a", alice_), true);
        std::filesystem::remove(path_);
        expectations.record("a", true, alice_);
        EXPECT_EQ(found("a", alice_), true) << "recorded again after the file was deleted";
    }
}

TEST_F(FedExpectationsTest, FileHoldsEightControllersAndReadsTheOldFormat) {
    FedPinFile file(alice_);
    const std::string own = file.write({{"a", {true, 5}}});
    const std::size_t records = own.find("{\"a\"");
    store("{\"version\":2,\"hosts\":" + own.substr(records, own.size() - records - 2) + "}");
    EXPECT_EQ(found("a", alice_), true);
    for (std::uint8_t other = 10; other < 18; ++other)
        FederatedHosts().record("a", true, testing::seed(other));
    EXPECT_EQ(found("a", alice_), std::nullopt) << "the oldest controller is evicted";
    EXPECT_EQ(found("a", testing::seed(10)), true);
    EXPECT_THAT(stored(), HasSubstr("\"version\":3"));
}

TEST(FedPins, LeastRecentlySeenIsEvicted) {
    FedPins pins, others;
    for (int i = 0; i < 10'000; ++i) pins[std::to_string(i)] = {true, 1000u + static_cast<unsigned>(i)};
    EXPECT_FALSE(merge_fed_pins(pins, {{"5", {false, 1}}}));
    EXPECT_TRUE(pins["5"].federated);
    EXPECT_TRUE(merge_fed_pins(pins, {{"new", {true, 9999}}}));
    EXPECT_FALSE(pins.contains("0"));

    while (pins.size() > 9'000) pins.erase(pins.begin());  // still too many for the file
    const crypto::Secret32 key = testing::seed(1);
    const auto text = FedPinFile(key).write(pins);
    EXPECT_LE(text.size(), FedPinFile::kMaxLen);
    const auto kept = FedPinFile::read(text, key)->own();
    EXPECT_TRUE(kept.contains("new"));
    EXPECT_LT(kept.size(), pins.size());
}

TEST(FedPins, MacKeyDependsOnTheControllerKey) {
    const transport::DeviceKeySigner alice(testing::seed(1)), bob(testing::seed(2));
    EXPECT_EQ(fed_pin_mac_key(alice), fed_pin_mac_key(alice));
    EXPECT_NE(fed_pin_mac_key(alice), fed_pin_mac_key(bob));
}

}  // namespace
}  // namespace quillomar::client

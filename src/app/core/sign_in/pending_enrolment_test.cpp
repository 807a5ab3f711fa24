#include "app/core/sign_in/pending_enrolment.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <fstream>

#include "base/clock.h"
#include "base/environment.h"
#include "base/files.h"
#include "base/testing/scoped_full_disk.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::app::testing {
namespace {

namespace fs = std::filesystem;

const base::UtcTime kNow = base::parse_rfc3339("2027-01-01T08:15:30.250Z").value();

struct OwnHome : quillomar::testing::TemporaryFolder {
    OwnHome() { base::set_data_home(path()); }
    ~OwnHome() { base::set_data_home(std::nullopt); }
};

struct PendingEnrolmentTest : ::testing::Test {
    static PendingPasskeyEnrolment record(const std::string& code = "ABCD-EFGH-JKLM") {
        return {.api_base_url = "https://example.com",
                .ack_token = "ack",
                .recovery_codes = {code},
                .created_at = kNow};
    }
    /// Returns the codes that a sign-in would show now, or the error.
    static std::string found() {
        const auto loaded = load_pending_enrolment();
        if (!loaded) return loaded.error();
        return *loaded ? (*loaded)->recovery_codes.at(0) : "nothing";
    }
    static std::string text(const fs::path& path) { return base::read_text_file(path, 100'000).value(); }

    const OwnHome home;
    const fs::path file = pending_enrolment_file();
    const fs::path temporary = file.string() + ".tmp";
    const fs::path corrupt = file.string() + ".corrupt";
};

TEST_F(PendingEnrolmentTest, IsReadableOnlyByItsOwner) {
    EXPECT_EQ(found(), "nothing");
    ASSERT_TRUE(save_pending_enrolment(record()));
    EXPECT_EQ(text(file),
              R"({"version":2,"checksum":"11473dd525e6f58968226e77646eb801041c9454d83d4420564621d9e1b15e1c",)"
              R"("payload":{"api_base_url":"https://example.com","ack_token":"ack",)"
              R"("recovery_codes":["ABCD-EFGH-JKLM"],"created_at":"2027-01-01T08:15:30.250Z",)"
              R"("uptime_seconds_at_save":null,"generation":1}})");
    struct stat status{};
    ASSERT_EQ(::stat(file.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600);
    EXPECT_EQ(found(), "ABCD-EFGH-JKLM");
    EXPECT_EQ(load_pending_enrolment().value()->created_at, kNow);

    ASSERT_TRUE(clear_pending_enrolment());
    EXPECT_EQ(found(), "nothing");
}

TEST_F(PendingEnrolmentTest, DamagedRecordIsMovedAside) {
    ASSERT_TRUE(save_pending_enrolment(record()));
    std::string changed = text(file);
    changed.replace(changed.find("ABCD"), 4, "XYZA");
    std::ofstream(file) << changed;
    EXPECT_THAT(found(), ::testing::HasSubstr("record is damaged and was moved aside"));
    EXPECT_EQ(text(corrupt), changed);
    EXPECT_EQ(found(), "nothing");
}

TEST_F(PendingEnrolmentTest, TemporaryFileIsUsedIfItIsNewer) {
    ASSERT_TRUE(save_pending_enrolment(record("first")));
    fs::copy(file, home / "first");
    ASSERT_TRUE(save_pending_enrolment(record("second")));
    fs::rename(file, temporary);
    fs::copy(home / "first", file);
    EXPECT_EQ(found(), "second");
    EXPECT_FALSE(fs::exists(temporary));

    fs::copy(home / "first", temporary);
    EXPECT_EQ(found(), "second");
    std::ofstream(temporary) << "half";
    EXPECT_EQ(found(), "second");
    EXPECT_TRUE(fs::exists(temporary));
}

TEST_F(PendingEnrolmentTest, OldRecordIsKeptIfTheDiskIsFull) {
    ASSERT_TRUE(save_pending_enrolment(record("first")));
    {
        const quillomar::testing::ScopedFullDisk full;
        EXPECT_FALSE(save_pending_enrolment(record("second")));
    }
    EXPECT_EQ(found(), "first");
}

TEST(PendingEnrolmentStateTest, CanBeConfirmedForElevenMinutes) {
    const struct {
        const char* what;
        std::chrono::seconds age;
        std::optional<double> uptime_at_save;
        double uptime;
        PendingEnrolmentState state;
    } cases[] = {
        {"5 minutes old", 300s, {}, 0, {.fresh = true}},
        {"12 minutes old", 720s, {}, 0, {}},
        {"saved 1 minute in the future", -60s, {}, 0, {.fresh = true}},
        {"saved 3 minutes in the future", -180s, {}, 0, {.clock_moved_back = true}},
        {"the clock was set back, but the uptime has increased",
         -3600s,
         100,
         400,
         {.fresh = true, .clock_moved_back = true}},
        {"the computer has restarted", 300s, 100, 50, {.fresh = true}},
        {"8 days of uptime", 300s, 100, 8 * 86400, {.stale = true}},
    };
    for (const auto& [what, age, uptime_at_save, uptime, expected] : cases) {
        const PendingPasskeyEnrolment record{.api_base_url = "x",
                                             .ack_token = "ack",
                                             .recovery_codes = {},
                                             .created_at = kNow,
                                             .uptime_at_save = uptime_at_save};
        const auto state = evaluate(record, kNow + age, uptime);
        EXPECT_EQ(state.fresh, expected.fresh) << what;
        EXPECT_EQ(state.clock_moved_back, expected.clock_moved_back) << what;
        EXPECT_EQ(state.stale, expected.stale) << what;
    }
}

}  // namespace
}  // namespace quillomar::app::testing

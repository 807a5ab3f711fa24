#include "client/connect/entry_selection.h"

#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"
#include "client/testing/scripted_relay.h"
#include "transport/persisted_selection.h"

namespace quillomar::client {
namespace {

using testing::ScriptedRelay;

class EntrySelectionTest : public ::testing::Test {
 protected:
    EntrySelectionTest() { environment_.set("HOME", home_.path()); }

    protocol::PopDirectoryPayload directory() const {
        protocol::PopDirectoryPayload directory;
        for (const char* region : {"HK", "SG"}) {
            directory.entries.push_back(region == std::string("HK") ? silent_.entry() : good_.entry());
            directory.entries.back().region = region;
        }
        return directory;
    }
    static std::string choose(EntrySelection& selection, const protocol::PopDirectoryPayload& directory,
                              bool persist = true) {
        const auto choice = selection.choose_entry_pop(directory, {.sample_timeout = 200ms}, persist);
        if (!choice) return base::debug(choice.error());
        return choice->selected.endpoint.region + " " + std::string(choice->selected.reason);
    }
    static void persist(std::uint64_t seconds_ago) {
        const std::uint64_t now = base::unix_time_ms() / 1000;
        ASSERT_TRUE(transport::save_persisted_selection(default_state_path(), {"HK", now - seconds_ago}));
    }

    testing::TemporaryFolder home_;
    testing::ScopedEnvironment environment_;
    const ScriptedRelay good_{[](ByteView, const auto&) { return std::vector<std::string>{"\xF2"}; }};
    const ScriptedRelay silent_{[](ByteView, const auto&) { return std::vector<std::string>(); }};
};

TEST_F(EntrySelectionTest, KeepsItsRelayUntilItIsUnavailable) {
    EntrySelection selection;
    EXPECT_EQ(choose(selection, directory()), "SG initial");
    EXPECT_EQ(choose(selection, directory()), "SG current_best");
    EXPECT_EQ(transport::load_persisted_selection(default_state_path())->selected_pop, "SG");

    persist(80'000);
    EntrySelection next_run;
    EXPECT_EQ(choose(next_run, directory()), "SG failover") << "starts with the relay of the last run";
    persist(90'000);
    EntrySelection much_later;
    EXPECT_EQ(choose(much_later, directory()), "SG initial");
}

TEST_F(EntrySelectionTest, OtherDirectoriesDontChangeTheSavedChoice) {
    persist(0);
    EntrySelection selection;
    EXPECT_EQ(choose(selection, directory(), false), "SG initial");
    EXPECT_EQ(transport::load_persisted_selection(default_state_path())->selected_pop, "HK");
    EXPECT_EQ(choose(selection, {}), "NoEnabledPops");
}

}  // namespace
}  // namespace quillomar::client

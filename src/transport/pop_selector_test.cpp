#include "transport/pop_selector.h"

#include <gtest/gtest.h>

namespace quillomar::transport {
namespace {

protocol::PopDirectoryPayload directory_of(const std::vector<std::string>& regions) {
    protocol::PopDirectoryPayload directory;
    for (const auto& region : regions) {
        directory.entries.push_back({});
        directory.entries.back().region = region;
        directory.entries.back().enabled = true;
    }
    return directory;
}

/// One round: the RTT of A and B in milliseconds (0: no answer), and the expected selection.
struct Round {
    int a, b;
    std::string_view reason;
    std::string_view region;
    Duration later = 400s;  ///< time since the previous round
    double a_loss = 0;
};

struct Story {
    std::string_view name;
    std::vector<Round> rounds;
    std::optional<std::string> persisted = "A";
    PopSelectorConfig config = {};
};

class PopSelectorTest : public ::testing::TestWithParam<Story> {};

TEST_P(PopSelectorTest, SwitchesOnlyForGoodReasons) {
    const Story& story = GetParam();
    auto selector = PopSelector::create(directory_of({"A", "B"}), story.config, story.persisted).value();
    Instant now = Instant() + 24h;
    for (std::size_t i = 0; i < story.rounds.size(); ++i) {
        const Round& round = story.rounds[i];
        const auto measured = [](const char* region, int ms, double loss) {
            return ms == 0 ? PopMeasurement{region, std::nullopt, 1.0}
                           : PopMeasurement{region, std::chrono::milliseconds(ms), loss};
        };
        std::vector<PopMeasurement> measurements = {measured("B", round.b, 0)};
        if (round.a >= 0) measurements.push_back(measured("A", round.a, round.a_loss));
        now += round.later;
        const auto selected = selector.select(measurements, now);
        ASSERT_TRUE(selected) << story.name << i;
        EXPECT_EQ(selected->reason, round.reason) << story.name << " round " << i;
        EXPECT_EQ(selected->endpoint.region, round.region) << story.name << " round " << i;
    }
}

const PopSelectorConfig kPinned = {.pinned_region = "B"};
const Story kStories[] = {
    {"NothingKnown",
     {{0, 0, "initial", "A"}, {0, 20, "current_loss_sticky", "A"}, {0, 20, "failover", "B"}},
     {}},
    {"TiesGoToTheFirst", {{40, 40, "initial", "A"}, {40, 40, "current_best", "A"}}, {}},
    {"SmallGain", {{100, 75, "strong_sticky", "A"}}},
    {"Confirmed",
     {{150, 100, "confirming", "A"},
      {150, 100, "confirming", "A"},
      {150, 100, "confirmed_switch", "B"},
      {100, 190, "cooldown", "B", 90s},
      {100, 190, "cooldown", "B", 90s},
      {100, 190, "cooldown", "B", 90s},
      {100, 190, "confirmed_switch", "A", 90s}}},
    {"Degraded",
     {{250, 240, "confirming", "A"}, {250, 240, "confirming", "A"}, {250, 240, "degraded_failover", "B"}}},
    {"WorseThanItWas", {{20, 60, "current_best", "A"}, {60, 55, "confirming", "A"}}},
    {"NotMeasured",
     {{-1, 50, "unmeasured", "A"},
      {-1, 50, "unmeasured", "A"},
      {-1, 50, "unmeasured", "A"},
      {-1, 50, "current_loss_sticky", "A"},
      {-1, 50, "failover", "B"}}},
    {"Budget",
     {{50, 60, "failover", "B", 400s, 0.5},
      {50, 0, "failover", "A"},
      {50, 60, "failover", "B", 400s, 0.5},
      {50, 0, "failover", "A"},  // the relay is gone, so the budget doesn't apply
      {50, 60, "switch_budget", "A", 400s, 0.5},
      {50, 60, "failover", "B", 3600s, 0.5}},
     "A",
     {.failure_rounds = 1}},
    {"Pinned", {{10, 0, "manual_pin", "B"}}, "A", kPinned},
};
INSTANTIATE_TEST_SUITE_P(, PopSelectorTest, ::testing::ValuesIn(kStories),
                         [](const auto& test) { return std::string(test.param.name); });

TEST(PopSelector, NeedsAtLeastOneRelay) {
    auto directory = directory_of({"A"});
    const auto pinned = PopSelector::create(directory, kPinned, {});
    EXPECT_EQ(base::debug(pinned.error()), "InvalidPin(\"B\")");
    directory.entries[0].enabled = false;
    EXPECT_EQ(base::debug(PopSelector::create(directory, {}, {}).error()), "NoEnabledPops");
}

TEST(PopSelector, LossIsAddedToTheScore) {
    EXPECT_EQ(measurement_score({"A", 50ms, 0.4}, {}), 250ms);
    EXPECT_EQ(measurement_score({"A", 50ms, 0.2}, {}), 50ms);
    EXPECT_EQ(measurement_score({"A", 50ms, 1.5}, {}), 850ms);
    EXPECT_EQ(measurement_score({"A", 50ms, -1}, {}), 50ms);
}

}  // namespace
}  // namespace quillomar::transport

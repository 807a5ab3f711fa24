#include "app/core/session/session_registry.h"

#include <gmock/gmock.h>

#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"

namespace quillomar::app::testing {
namespace {

using enum SessionOpenResult;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

constexpr Text kWhy{u"It is switched off."};

struct SessionRegistryTest : ::testing::Test {
    /// Opens tabs with the targets "1", "2" … and the same session ids. The last one is active.
    void open(int count) {
        for (int i = 1; i <= count; ++i) EXPECT_EQ(open_one(i), Opened);
    }
    SessionOpenResult open_one(std::int64_t session) {
        return sessions.open_session_tab(
            {.session = session, .label = "", .target = QString::number(session)});
    }
    void close(std::int64_t id) {
        library.answer<call::session_disconnect>({});
        result(sessions.close_session_tab(id));
    }
    std::vector<std::int64_t> ids() const {
        std::vector<std::int64_t> all;
        for (const SessionTab& tab : sessions.tabs()) all.push_back(tab.id);
        return all;
    }
    std::int64_t active() const { return sessions.tabs().at(sessions.active_index()).id; }

    FakeLibrary library;
    SessionRegistry sessions{library};
};

TEST_F(SessionRegistryTest, OpensOneTabPerTargetUpToTheLimit) {
    open(2);
    EXPECT_EQ(sessions.open_session_tab({.session = 7, .label = "", .target = "1"}), SelectedExisting);
    EXPECT_EQ(active(), 1);
    EXPECT_THAT(ids(), ElementsAre(1, 2));

    sessions.set_session_cap(3);
    EXPECT_EQ(open_one(3), Opened);
    EXPECT_EQ(open_one(4), CapReached);
    for (const std::optional<std::int64_t> cap : {std::optional<std::int64_t>(20), {0}, {}}) {
        sessions.set_session_cap(cap);
        EXPECT_FALSE(sessions.is_cap_reached());
    }
    for (int i = 4; i <= 8; ++i) EXPECT_EQ(open_one(i), Opened);
    EXPECT_EQ(open_one(9), CapReached);
}

TEST_F(SessionRegistryTest, ClosingATabShowsItsNeighbour) {
    open(4);
    close(4);
    EXPECT_EQ(active(), 3);
    sessions.select_session_index(0);
    close(1);
    EXPECT_EQ(active(), 2);
    sessions.select_session_index(1);
    close(2);
    EXPECT_EQ(active(), 3);
    close(3);
    EXPECT_EQ(sessions.active_index(), -1);
}

TEST_F(SessionRegistryTest, ShowsNoOtherTabWhenTheHostEndsASession) {
    open(4);
    sessions.remove_ended_session(1, kWhy, "details");
    EXPECT_EQ(active(), 4);
    sessions.remove_ended_session(4, kWhy, "");
    EXPECT_EQ(sessions.active(), nullptr);
    sessions.reorder_session_tabs(0, 1);
    EXPECT_THAT(ids(), ElementsAre(3, 2));
    EXPECT_EQ(sessions.active(), nullptr);

    EXPECT_EQ(sessions.ended().size(), 2);
    EXPECT_EQ(open_one(4), Opened);
    ASSERT_EQ(sessions.ended().size(), 1) << "session 4 is open again";
    EXPECT_EQ(sessions.ended()[0].target, "1");
    sessions.dismiss_ended("1");
    EXPECT_THAT(sessions.ended(), IsEmpty());
}

TEST_F(SessionRegistryTest, ClosingTabStaysUntilItsSessionHasEnded) {
    open(2);
    const auto closed = sessions.close_session_tab(1);
    EXPECT_TRUE(sessions.close_session_tab(1).isFinished());
    EXPECT_TRUE(sessions.is_closing(1));
    EXPECT_FALSE(sessions.renew_session(1, 8));
    sessions.reorder_session_tabs(0, 1);

    library.answer<call::session_disconnect>(
        {.error = {{{}, "invalid_session", "There is no such session"}}});
    result(closed);
    EXPECT_THAT(ids(), ElementsAre(2));
    EXPECT_FALSE(sessions.is_closing(1));
    EXPECT_EQ(library.calls<call::session_disconnect>().size(), 1U);
}

TEST_F(SessionRegistryTest, ReorderingKeepsTheActiveTab) {
    open(3);
    sessions.select_session_index(0);
    sessions.reorder_session_tabs(0, 2);
    EXPECT_THAT(ids(), ElementsAre(2, 3, 1));
    EXPECT_EQ(active(), 1);
    sessions.reorder_session_tabs(1, 0);
    EXPECT_THAT(ids(), ElementsAre(3, 2, 1));
    EXPECT_EQ(active(), 1);
    sessions.reorder_session_tabs(0, 3);
    EXPECT_THAT(ids(), ElementsAre(3, 2, 1));
}

TEST_F(SessionRegistryTest, TabKeepsItsIdWhenItsSessionIsRenewed) {
    open(2);
    EXPECT_TRUE(sessions.renew_session(1, 9));
    EXPECT_THAT(ids(), ElementsAre(1, 2));
    close(1);
    EXPECT_THAT(library.calls<call::session_disconnect>(), ElementsAre(std::tuple(9)));
}

TEST_F(SessionRegistryTest, EndsAllSessionsAndThoseThatConnectLate) {
    sessions.detached_session_timeout = std::chrono::milliseconds(50);
    open(2);
    EXPECT_TRUE(sessions.begin_connecting("3"));
    EXPECT_FALSE(sessions.begin_connecting("3"));
    const int generation = sessions.detach_generation();

    const auto ended = sessions.end_all();
    EXPECT_THAT(ids(), IsEmpty());
    EXPECT_FALSE(sessions.is_connecting("3"));
    EXPECT_THAT(library.calls<call::session_disconnect>(), ElementsAre(std::tuple(1), std::tuple(2)));
    library.answer<call::session_disconnect>({});
    EXPECT_FALSE(ended.isFinished());
    result(ended);  // although the second session never answers

    EXPECT_TRUE(sessions.is_current_detach_generation(sessions.detach_generation(), 3));
    EXPECT_FALSE(sessions.is_current_detach_generation(generation, 3));
    EXPECT_EQ(library.calls<call::session_disconnect>().back(), std::tuple(3));
}

}  // namespace
}  // namespace quillomar::app::testing

#include "app/ui/home/session_status_bar.h"

#include <gtest/gtest.h>

#include <QAbstractButton>

#include "app/ui/controls/label.h"
#include "app/ui/session/testing/session_window.h"

namespace quillomar::app::testing {
namespace {

bridge::PopProbeStatus probe(bridge::PopProbeState state, const char* text) {
    return {state, text, state == bridge::PopProbeState::Failed, {}, {}};
}

TEST(SessionStatusBarTest, ShowsTheAppsStatusOrThatOfTheSession) {
    SessionWindow test;
    test.library.answer_always<call::quillomar_get_pop_probe_status>(
        probe(bridge::PopProbeState::Failed, "未连接"));
    test.library.answer_always<call::quillomar_get_pop_rtt_ms>({});
    test.library.answer_always<call::quillomar_get_session_crypto>({});
    test.app.navigator.show(Page::Connect);
    const auto text = [&](const char* name) { return test.find<Label>(name)->text(); };
    EXPECT_TRUE(wait_until([&] { return text("status-pop") == "Not connected"; }));
    EXPECT_EQ(text("status-state"), "Probing…");
    EXPECT_EQ(text("status-latency"), "Relay latency not measured");
    EXPECT_FALSE(test.shows("status-path"));
    EXPECT_FALSE(test.shows("status-encryption"));
    EXPECT_TRUE(test.shows("status-retry"));
    test.save_screenshots("status-bar");

    test.library.answer_always<call::connection_diagnostics_snapshot_json>(
        R"([{"timestamp_us":1,"event":"connect_success","fields":[{"name":"connection_path","value":"relay_tcp"}]}])");
    test.library.answer_always<call::quillomar_get_pop_probe_status>(
        probe(bridge::PopProbeState::Ready, "Frankfurt"));
    test.library.answer_always<call::session_pop_info>("fra1");
    test.library.answer_always<call::session_pop_rtt_ms>(0);
    test.library.answer_always<call::session_crypto>("AES-256-GCM");
    test.open(4, "Studio");
    test.app.navigator.leave(Page::Sessions);
    EXPECT_TRUE(wait_until([&] { return text("status-pop") == "fra1"; }));
    EXPECT_EQ(text("status-state"), "Ready");
    EXPECT_EQ(text("status-latency"), "Relay 0 ms");
    EXPECT_EQ(text("status-path"), "Relay");
    EXPECT_EQ(text("status-encryption"), "Encryption AES-256-GCM");
    EXPECT_FALSE(test.shows("status-retry"));
}

TEST(SessionStatusBarTest, UpdatesAfterAFailedConnection) {
    SessionWindow test;
    test.library.answer_always<call::quillomar_get_pop_probe_status>(
        probe(bridge::PopProbeState::Ready, "Frankfurt"));
    test.library.answer_always<call::quillomar_get_pop_rtt_ms>(7);
    test.library.answer_always<call::quillomar_get_session_crypto>({});
    test.app.navigator.show(Page::Connect);
    EXPECT_TRUE(wait_until([&] { return test.find<Label>("status-latency")->text() == "Relay 7 ms"; }));
    test.app.sessions.begin_connecting("office");
    test.process_pending_events();
    test.library.answer_always<call::quillomar_get_pop_probe_status>(
        probe(bridge::PopProbeState::Failed, "未连接"));
    test.library.answer_always<call::quillomar_get_pop_rtt_ms>({});
    test.app.sessions.end_connecting("office");
    test.process_pending_events();
    EXPECT_EQ(test.find<Label>("status-pop")->text(), "Not connected");
}

TEST(SessionStatusBarTest, MeasuresTheRelaysAgainWhenTheNetworkIsBack) {
    SessionWindow test;
    test.library.answer_always<call::account_save_session>({});
    test.library.answer_always<call::quillomar_probe_active_pop>({});
    test.library.answer_always<call::quillomar_get_pop_probe_status>(
        probe(bridge::PopProbeState::Failed, "未连接"));
    test.library.answer_always<call::quillomar_get_pop_rtt_ms>({});
    test.library.answer_always<call::quillomar_get_session_crypto>({});
    result(test.app.account.set_account_session({.base_url = "", .access_token = "token"},
                                                result(test.app.account.begin_sign_in())));
    test.app.navigator.show(Page::Connect);
    ASSERT_TRUE(wait_until([&] { return test.shows("status-retry"); }));
    const std::size_t before = test.library.calls<call::quillomar_probe_active_pop>().size();
    Q_EMIT test.app.device_list.loaded();
    EXPECT_EQ(test.library.calls<call::quillomar_probe_active_pop>().size(), before + 1);
}

TEST(SessionStatusBarTest, ShowsOnlyOnceThatRelaysAreProbed) {
    SessionWindow test;
    test.library.answer_always<call::quillomar_get_pop_probe_status>(
        probe(bridge::PopProbeState::Probing, "探测中"));
    test.library.answer_always<call::quillomar_get_pop_rtt_ms>(12);
    test.library.answer_always<call::quillomar_get_session_crypto>({});
    test.app.navigator.show(Page::Connect);
    EXPECT_TRUE(wait_until([&] { return test.find<Label>("status-latency")->text() == "Relay 12 ms"; }));
    EXPECT_EQ(test.find<Label>("status-state")->text(), "Probing…");
    EXPECT_FALSE(test.shows("status-pop"));
}

}  // namespace
}  // namespace quillomar::app::testing

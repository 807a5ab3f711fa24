#include <fmt/format.h>
#include <gmock/gmock.h>

#include <fstream>
#include <nlohmann/json.hpp>

#include "fixture.h"

namespace quillomar::e2e {
namespace {

using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::StartsWith;

class AdmissionTest : public HostTest {
 protected:
    std::string connect_result(const std::string& proof) {
        RemoteControl controller(host_id, address, proof);
        controller.finish();
        return controller.connect_result;
    }

    /// Returns true if any key or mouse button is held down on the host's desktop.
    bool anything_pressed() {
        char keys[32];
        XQueryKeymap(window->display(), keys);
        if (std::any_of(std::begin(keys), std::end(keys), [](char eight) { return eight != 0; })) return true;
        Window ignored_window;
        int ignored;
        unsigned buttons = 0;
        XQueryPointer(window->display(), window->window(), &ignored_window, &ignored_window, &ignored,
                      &ignored, &ignored, &ignored, &buttons);
        return buttons != 0;
    }
};

TEST_F(AdmissionTest, TrustedKeysAreAdmitted) {
    EXPECT_EQ(connect_result(key(1)), "ok");
    EXPECT_THAT(connect_result(key(3)), HasSubstr("authorization denied"));
    EXPECT_TRUE(host->line_with("ClientAuth signature not trusted"));
}

TEST_F(AdmissionTest, AccessPasswordIsAccepted) {
    run_host({"auth-config", "set-mode", "permanent_password"}, "correct horse");
    EXPECT_THAT(connect_result("--password=wrong horse"), HasSubstr("authorization password denied"));
    EXPECT_EQ(connect_result("--password=correct horse"), "ok");
}

TEST_F(AdmissionTest, OneTimeCodeWorksOnce) {
    run_host({"auth-config", "set-mode", "one_time"});
    const auto issued = nlohmann::json::parse(run_host({"auth-config", "issue-otc"}));
    const std::string code = "--code=" + issued.at("code").get<std::string>();
    EXPECT_EQ(connect_result(code), "ok");
    EXPECT_THAT(connect_result(code), HasSubstr("authorization password denied"));

    std::ofstream(home_ / ".quillomar/one_time_codes.json") << "damaged";
    const Instant start = base::monotonic_now();
    EXPECT_THAT(connect_result(code), HasSubstr("authorization password denied"));
    EXPECT_LT(base::monotonic_now() - start, 10s) << "the guest doesn't wait for an answer";
}

TEST_F(AdmissionTest, UnknownDeviceIsDeniedEvenIfGuestsAreAccepted) {
    run_host({"auth-config", "set-mode", "one_time"});
    EXPECT_THAT(connect_result(key(3)), HasSubstr("authorization denied"));
}

TEST_F(AdmissionTest, SessionLeaksNoThreadsOrDescriptors) {
    const auto in_use = [&](const char* what) {
        const auto folder = fmt::format("/proc/{}/{}", host->id(), what);
        return std::distance(std::filesystem::directory_iterator(folder), {});
    };
    const auto held = [&] { return std::pair(in_use("fd"), in_use("task")); };
    ASSERT_EQ(connect_result(key(1)), "ok");
    ASSERT_TRUE(host->line_with("session ended"));
    const auto after_first = held();
    for (int i = 0; i < 3; ++i) {
        ASSERT_EQ(connect_result(key(1)), "ok");
        ASSERT_TRUE(host->line_with("session ended"));
    }
    EXPECT_TRUE(testing::eventually("the end of all threads", [&] { return held() <= after_first; }));
}

TEST_F(AdmissionTest, OnlyOneControllerAtATime) {
    RemoteControl first(host_id, address, key(1));
    ASSERT_EQ(first.connect_result, "ok");
    EXPECT_THAT(connect_result(key(2)), HasSubstr("host busy: another controller holds this host"));
    first.execute("text a");
    EXPECT_EQ(window->typed(1), "a");
}

TEST_F(AdmissionTest, ControllerReconnectsToItsSession) {
    RemoteControl first(host_id, address, key(1));
    ASSERT_EQ(first.connect_result, "ok");
    first.execute("down a");
    EXPECT_EQ(window->typed(1), "a");
    first.kill();

    RemoteControl again(host_id, address, key(1));
    EXPECT_EQ(again.connect_result, "ok");
    EXPECT_FALSE(anything_pressed());
    again.execute("text b");
    EXPECT_THAT(window->typed(2), EndsWith("b"));
}

TEST_F(AdmissionTest, NextControllerCanReplaceACrashedOne) {
    RemoteControl first(host_id, address, key(1));
    ASSERT_EQ(first.connect_result, "ok");
    first.execute("button 1");
    first.execute("down a");
    EXPECT_THAT(window->typed(1), StartsWith("a"));
    EXPECT_TRUE(anything_pressed());
    first.kill();

    EXPECT_THAT(connect_result(key(2)), HasSubstr("host busy"));
    std::this_thread::sleep_for(5s);
    EXPECT_EQ(connect_result(key(2)), "ok");
    EXPECT_FALSE(anything_pressed());
}

}  // namespace
}  // namespace quillomar::e2e

#include "codec/testing/desktop_scene.h"
#include "fault_injection_proxy.h"
#include "fixture.h"

namespace quillomar::e2e {
namespace {

struct BadNetwork {
    const char* name;
    NetworkFaults faults;
    friend std::ostream& operator<<(std::ostream& out, const BadNetwork& network) {
        return out << network.name;
    }
};

class NetworkTest : public HostTest, public ::testing::WithParamInterface<BadNetwork> {};

TEST_P(NetworkTest, SessionSurvives) {
    FaultInjectionProxy proxy(address, GetParam().faults);
    RemoteControl controller(host_id, proxy.address(), key(1));
    ASSERT_EQ(controller.connect_result, "ok");

    // The screen changes continuously, while each letter arrives once and in order.
    testing::DesktopScene scene(kWidth, kHeight, testing::Activity::Scrolling);
    std::string text;
    for (int i = 0; i < 40; ++i) {
        const std::string word = std::to_string(i) + " ";
        controller.execute("text " + word);
        text += word;
        controller.execute("move " + std::to_string(100 + i) + " 200");
        show(window->display(), window->window(), {kWidth, kHeight, *scene.next().pixels});
        std::this_thread::sleep_for(30ms);
    }
    EXPECT_EQ(window->typed(text.size()), text);
    constexpr double kLowerQuality = 2 * kSharp;  // the host chooses a lower quality for such a network
    EXPECT_LE(difference_from_screen(controller, kLowerQuality), kLowerQuality);
}

INSTANTIATE_TEST_SUITE_P(, NetworkTest,
                         ::testing::Values(BadNetwork{"Lossy", {.loss = 0.05}},
                                           BadNetwork{"Repeating", {.duplicates = 0.3, .jitter = 5ms}},
                                           BadNetwork{"Slow", {.loss = 0.01, .delay = 100ms, .jitter = 30ms}},
                                           BadNetwork{"Hostile", {.forgeries = 0.2}},
                                           BadNetwork{"Narrow", {.kbps = 1000, .queue = 1s}},
                                           BadNetwork{"Shared",
                                                      {.kbps = 5000, .queue = 100ms, .download = true}}),
                         [](const auto& test) { return test.param.name; });

using ConnectionTest = HostTest;

TEST_F(ConnectionTest, SucceedsEveryTime) {
    run_host({"auth-config", "set-mode", "permanent_password"}, "correct horse");
    FaultInjectionProxy proxy(address, {.loss = 0.1, .duplicates = 0.1, .delay = 100ms, .jitter = 30ms});
    for (int i = 0; i < 10; ++i) {
        const std::string proof = i % 2 == 0 ? key(1) : "--password=correct horse";
        RemoteControl controller(host_id, proxy.address(), proof);
        EXPECT_EQ(controller.connect_result, "ok") << proof;
        controller.finish();
    }
}

}  // namespace
}  // namespace quillomar::e2e

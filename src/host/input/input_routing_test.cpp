#include "host/input/input_routing.h"

#include <atomic>
#include <mutex>
#include <thread>

#include "host/desktop/mock_backend.h"
#include "host/session/testing/memory_session.h"
#include "protocol/input/input_ack.h"

namespace quillomar::host {
namespace {

using namespace protocol;

constexpr std::uint64_t kUnsequenced = (1ULL << 40) + 1;
constexpr std::uint32_t fixed(std::uint32_t whole) { return whole << 16 | 0x8000; }

class Desktop : public MockBackend {
 public:
    Outcome<CaptureError> move_pointer(std::int32_t x, std::int32_t y) override {
        moves.emplace_back(x, y);
        return {};
    }
    bool programs_repeat_keys() const override { return wayland; }
    void release_keys() override { keys_released = true; }
    void release_input() override { released = true; }
    bool ready_for_input() override { return ready; }
    Outcome<CaptureError> keyboard(const KeyInjection& event) override {
        std::lock_guard busy(typing);
        if (!ready) return fail(platform::capture_error::DeviceUnavailable{"a display is changing"});
        return MockBackend::keyboard(event);
    }

    std::vector<std::pair<std::int32_t, std::int32_t>> moves;
    std::atomic<bool> ready = true;
    bool wayland = false;
    bool keys_released = false;
    bool released = false;
    std::mutex typing;
};

class InputRoutingTest : public ::testing::Test {
 protected:
    Frame frame_of(const InputEventPacket& event) {
        Frame frame;
        frame.payload_type = PayloadType::InputEvent;
        frame.payload = event.encode().value();
        frame.seq = ++frame_seq;
        return frame;
    }
    void route(const Frame& frame) {
        EXPECT_TRUE(routing.receive(frame, now));
        while (!routing.idle()) std::this_thread::yield();
        EXPECT_TRUE(routing.housekeeping(now));
    }
    void route(const InputEventPacket& event) { route(frame_of(event)); }

    /// Returns the acknowledgement that was sent after the last event, or std::nullopt if there is none.
    std::optional<InputAck> ack() {
        auto frames = session.sent();
        if (frames.empty()) return std::nullopt;
        EXPECT_EQ(frames.size(), 1U);
        EXPECT_EQ(frames[0].channel, Channel::Input);
        return InputAck::decode(frames[0].payload).value();
    }
    static InputAck covers(std::uint64_t last, AckStatus status = AckStatus::OsInjectOk) {
        return {.status = status, .first_event_id = 1, .last_event_id = last};
    }

    Instant now = base::monotonic_now();
    std::uint64_t frame_seq = 0;
    testing::MemorySession session;
    Desktop desktop;
    InputRouting routing{session.link, desktop};
};

TEST_F(InputRoutingTest, EventsReachTheDesktopUnchanged) {
    route({.event_id = 1, .modifiers = 0b101, .body = KeyboardPayload{.hid_usage = 4}});
    route({.event_id = 2, .body = KeyboardPayload{.hid_usage = 4, .action = KeyEventAction::Up}});
    route({.event_id = 3,
           .body = KeyboardPayload{.logical_codepoint = 0x1F600, .action = KeyEventAction::TextCommit}});
    route({.event_id = 4,
           .body = MousePayload{
               .action = PointerAction::ButtonDown, .buttons = 1, .x = fixed(40'000), .y = fixed(30)}});
    route({.event_id = 5, .body = MousePayload{.action = PointerAction::Move, .buttons = 1, .x = fixed(41)}});
    route({.event_id = 6,
           .body = ScrollPayload{.axis = ScrollAxis::Both, .delta_x = 0x8000, .delta_y = -0x18000}});
    route({.event_id = 7,
           .body = TouchPayload{.action = TouchAction::Move,
                                .contacts = {{.contact_id = 7, .x = fixed(5), .pressure = 1U << 31}, {}}}});
    route({.event_id = 8,
           .body = PenPayload{.action = PenAction::Down,
                              .pen_id = 3,
                              .y = fixed(6),
                              .pressure = 0x4000,
                              .pen_scalar_3 = 0x180,
                              .eraser = true}});

    const MockBackend::State seen = desktop.state();
    EXPECT_EQ(seen.keys, (std::vector<KeyInjection>{
                             {.usage = 4, .down = true, .modifiers = 0b101},
                             {.usage = 4},
                             {.unicode = 0x1F600, .usage = 0, .down = true},
                         }));
    EXPECT_EQ(seen.mouse,
              (std::vector<MouseInjection>{{.x = 40'000, .y = 30, .buttons = 1}, {.x = 41, .buttons = 1}}));
    EXPECT_EQ(seen.scrolls, (std::vector<ScrollInjection>{{.dx = 0.5, .dy = -1.5, .axis = 3, .phase = 2}}));
    EXPECT_EQ(seen.touches,
              (std::vector<TouchInjection>{{.contact_id = 7, .x = 5, .pressure = 0.5, .action = 1}}));
    ASSERT_EQ(seen.pens.size(), 1U);
    const PenInjection& pen = seen.pens[0];
    EXPECT_EQ(std::tuple(pen.y, pen.pressure, pen.extra[1], pen.pen_id, pen.action, pen.eraser),
              std::tuple(6U, 0.25F, 1.5F, 3, 2, true));
}

TEST_F(InputRoutingTest, AcknowledgementsCoverAppliedEvents) {
    const KeyboardPayload key{.hid_usage = 4};
    route({.event_id = 2, .body = key});
    EXPECT_EQ(ack(), std::nullopt);
    route({.event_id = 1, .body = key});
    EXPECT_EQ(ack(), covers(2));
    route({.event_id = 2, .body = key});
    EXPECT_EQ(ack(), covers(2)) << "the first acknowledgement was lost";
    EXPECT_EQ(desktop.state().keys.size(), 2U);

    route({.event_id = 4, .body = key});
    now += 8s;
    session.sent();
    route({.event_id = 5, .body = key});
    EXPECT_EQ(ack(), covers(5, AckStatus::OsInjectFail)) << "event 3 was never received";
}

TEST_F(InputRoutingTest, LongTextDoesntBlockTheSession) {
    const auto type = [&](std::uint64_t id) {
        EXPECT_TRUE(
            routing.receive(frame_of({.event_id = id, .body = KeyboardPayload{.hid_usage = 4}}), now));
    };
    {
        std::lock_guard slow(desktop.typing);
        for (std::uint64_t id = 1; id <= 2200; ++id) type(id);
        EXPECT_TRUE(routing.housekeeping(now));
        EXPECT_EQ(ack(), std::nullopt) << "no event has been applied yet";
    }
    while (!routing.idle()) std::this_thread::yield();
    EXPECT_TRUE(routing.housekeeping(now));
    const std::uint64_t taken = ack().value().last_event_id;
    EXPECT_LT(taken, 2200U) << "excess events are dropped, and the controller resends them";
    for (std::uint64_t id = taken + 1; id <= 2200; ++id) type(id);
    while (!routing.idle()) std::this_thread::yield();
    EXPECT_TRUE(routing.housekeeping(now));
    EXPECT_EQ(ack(), covers(2200));
    EXPECT_EQ(desktop.state().keys.size(), 2200U);
}

TEST_F(InputRoutingTest, InputBeforeTheCloseMessageIsStillApplied) {
    constexpr std::uint64_t kKeys = 100;
    std::unique_lock slow(desktop.typing);
    for (std::uint64_t id = 1; id <= kKeys; ++id) {
        EXPECT_TRUE(
            routing.receive(frame_of({.event_id = id, .body = KeyboardPayload{.hid_usage = 4}}), now));
    }
    const Instant start = base::monotonic_now();
    routing.finish();
    EXPECT_GE(base::monotonic_now() - start, 1s);
    EXPECT_LT(base::monotonic_now() - start, 3s) << "a hanging desktop must not block the session";
    EXPECT_EQ(desktop.state().keys.size(), 0U);
    slow.unlock();
    routing.finish();
    EXPECT_EQ(desktop.state().keys.size(), kKeys);
}

TEST_F(InputRoutingTest, TypedTextSurvivesAChangeOfTheDisplays) {
    const auto type = [&](std::uint64_t id) {
        EXPECT_TRUE(
            routing.receive(frame_of({.event_id = id, .body = KeyboardPayload{.hid_usage = 4}}), now));
    };
    desktop.ready = false;
    type(1);
    type(2);
    std::this_thread::sleep_for(100ms);
    desktop.ready = true;
    routing.finish();
    EXPECT_EQ(desktop.state().keys.size(), 2U);

    desktop.ready = false;
    type(3);
    std::this_thread::sleep_for(1500ms);
    desktop.ready = true;
    routing.finish();
    EXPECT_EQ(desktop.state().keys.size(), 2U) << "after a longer time, it could reach another program";
}

TEST_F(InputRoutingTest, PointerMovesAreUnacknowledgedAndLateOnesSkipped) {
    const auto move = [&](std::uint32_t x) {
        return frame_of({.event_id = kUnsequenced, .body = MousePayload{.x = fixed(x)}});
    };
    const Frame first = move(1), second = move(2), third = move(3);
    route(first);
    route(third);
    route(second);
    EXPECT_EQ(desktop.moves, (std::vector<std::pair<std::int32_t, std::int32_t>>{{1, 0}, {3, 0}}));
    EXPECT_EQ(ack(), std::nullopt);
}

TEST_F(InputRoutingTest, InvalidEventsEndTheSession) {
    Frame senseless;
    senseless.payload = Bytes(10);
    const StreamStep step = routing.receive(senseless, now);
    ASSERT_FALSE(step);
    EXPECT_EQ(step.error().text, "parse input: BufferTooSmall");
}

TEST_F(InputRoutingTest, HeldKeysAreReleasedBeforeHeldButtons) {
    EXPECT_TRUE(routing.housekeeping(session.link.last_authenticated + 2s));
    EXPECT_FALSE(desktop.keys_released);
    EXPECT_TRUE(routing.housekeeping(session.link.last_authenticated + 4s));
    EXPECT_TRUE(desktop.keys_released);
    EXPECT_FALSE(desktop.released) << "the user may be dragging something";
    EXPECT_TRUE(routing.housekeeping(session.link.last_authenticated + 5s));
    EXPECT_TRUE(desktop.released);
}

TEST_F(InputRoutingTest, TheLastKeyIsReleasedBeforeProgramsRepeatItForLong) {
    constexpr std::uint32_t kShift = 0xE1, kW = 26, kD = 7;
    std::uint64_t event_id = 0;
    const auto press = [&](std::uint32_t usage, bool repeats = false) {
        route({.event_id = ++event_id, .body = KeyboardPayload{.hid_usage = usage, .repeated = repeats}});
    };
    const auto released_after = [&](Duration silence) {
        const std::size_t before = desktop.state().keys.size();
        EXPECT_TRUE(routing.housekeeping(session.link.last_authenticated + silence));
        while (!routing.idle()) std::this_thread::yield();
        const auto keys = desktop.state().keys;
        return keys.size() > before && !keys.back().down ? keys.back().usage.value() : 0;
    };
    press(kW);
    press(kW, true);
    EXPECT_EQ(released_after(2s), 0) << "programs on X11 don't repeat it";
    desktop.wayland = true;
    press(kShift);
    press(kW);
    press(kD);
    EXPECT_EQ(released_after(2s), 0) << "the controller may never press it again";
    press(kD, true);
    EXPECT_EQ(released_after(600ms), 0);
    EXPECT_EQ(released_after(800ms), kD) << "the controller no longer repeats it";
    EXPECT_EQ(released_after(2s), 0) << "programs don't repeat the other keys";
    press(kD, true);
    EXPECT_TRUE(desktop.state().keys.back().down) << "the user still holds it";
    press(kW);
    EXPECT_EQ(released_after(1400ms), 0) << "an idle controller answers a probe every second";
    EXPECT_EQ(released_after(1600ms), kW) << "its release may have been lost";
}

TEST_F(InputRoutingTest, EventIdsRestartAtOneAfterReconnecting) {
    route({.event_id = 1, .body = KeyboardPayload{.hid_usage = 4}});
    routing.restart(now);
    EXPECT_TRUE(desktop.released);
    session.sent();
    route({.event_id = 1, .body = KeyboardPayload{.hid_usage = 5}});
    EXPECT_EQ(ack(), covers(1));
    EXPECT_EQ(desktop.state().keys.back().usage, 5);
}

}  // namespace
}  // namespace quillomar::host

#include "host/desktop/frame_broadcast.h"

#include <gtest/gtest.h>

#include <deque>
#include <functional>

namespace quillomar::host {
namespace {

using platform::capture_error::Backpressure;
using platform::capture_error::OsError;
using Answer = std::expected<CapturedFrame, CaptureError>;

Answer frame(std::uint64_t captured_at_us) {
    CapturedFrame frame;
    frame.captured_at_us = captured_at_us;
    return frame;
}
const Answer kNothingNew = fail(CaptureError(OsError{OsError::kTimedOut, "no new frame"}));
const Answer kBroken = fail(CaptureError(OsError{-1, "display gone"}));

/// Gives its answers one after the other, then repeats the last.
class ScriptedStream : public VideoStream {
 public:
    ScriptedStream(std::deque<Answer> answers, std::atomic<bool>* released = nullptr)
        : answers_(std::move(answers)), released_(released) {}
    ~ScriptedStream() override {
        if (released_) *released_ = true;
    }
    Answer next_frame() override {
        Answer next = answers_.front();
        if (answers_.size() > 1) answers_.pop_front();
        return next;
    }
    Outcome<CaptureError> set_frame_rate(std::uint32_t) override { return {}; }
    Outcome<CaptureError> set_resolution(std::uint32_t, std::uint32_t) override { return {}; }
    CaptureStats stats() const override { return {}; }

 private:
    std::deque<Answer> answers_;
    std::atomic<bool>* released_;
};

std::unique_ptr<FrameBroadcast> start(std::deque<Answer> answers,
                                      const FrameBroadcast::Settings& settings = {}) {
    return FrameBroadcast::start(std::make_unique<ScriptedStream>(std::move(answers)), settings).value();
}

Instant soon() { return base::monotonic_now() + 5s; }

void wait_for(const std::function<bool()>& condition) {
    while (!condition()) std::this_thread::sleep_for(1ms);
}

TEST(FrameBroadcast, RepeatsTheLastFrameWhileNothingChanges) {
    auto hub = start({kNothingNew, frame(1), kNothingNew, fail(CaptureError(Backpressure{3})), frame(2)});
    FrameSubscription frames = hub->subscribe().value();
    SharedFrame first = frames.recv_until(soon());
    ASSERT_TRUE(first);
    EXPECT_EQ(first->captured_at_us, 1u);
    SharedFrame next = frames.recv_until(soon());
    EXPECT_EQ(next, first) << "the same frame, not a copy";
    while (next == first) next = frames.recv_until(soon());
    EXPECT_EQ(next->captured_at_us, 2u);
}

TEST(FrameBroadcast, ASlowReaderKeepsTheNewestFrames) {
    std::deque<Answer> answers;
    for (std::uint64_t i = 1; i <= 10; ++i) answers.push_back(frame(i));
    auto hub = start(std::move(answers), {.tick = 20ms, .frame_limit = 10});
    FrameSubscription frames = hub->subscribe().value();
    wait_for([&] { return hub->statistics().published == 10; });
    std::vector<std::uint64_t> kept;
    while (SharedFrame next = frames.recv_until(soon())) kept.push_back(next->captured_at_us);
    EXPECT_EQ(kept, (std::vector<std::uint64_t>{7, 8, 9, 10}));
    EXPECT_TRUE(frames.ended());
    EXPECT_EQ(frames.dropped(), hub->statistics().dropped);
}

TEST(FrameBroadcast, ServesOneReaderAtATime) {
    auto hub = start({frame(1)});
    {
        FrameSubscription first = hub->subscribe().value();
        auto second = hub->subscribe();
        ASSERT_FALSE(second);
        EXPECT_EQ(base::debug(second.error()), "AtCap { max: 1 }");
    }
    EXPECT_TRUE(hub->subscribe());
}

TEST(FrameBroadcast, AFailedCaptureEndsItsReadersAndSaysWhy) {
    auto hub = start({kBroken});
    FrameSubscription frames = hub->subscribe().value();
    EXPECT_FALSE(frames.recv_until(soon()));
    EXPECT_TRUE(frames.ended());
    EXPECT_EQ(base::debug(hub->failure()), "Some(OsError { code: -1, detail: \"display gone\" })");
}

TEST(FrameBroadcast, ReleasingItEndsTheCapture) {
    std::atomic<bool> released = false;
    auto hub =
        FrameBroadcast::start(std::make_unique<ScriptedStream>(std::deque{kNothingNew}, &released)).value();
    FrameSubscription frames = hub->subscribe().value();
    EXPECT_FALSE(frames.recv_until(base::monotonic_now() + 10ms)) << "no frame yet";
    EXPECT_FALSE(frames.ended());
    hub.reset();
    EXPECT_TRUE(released);
    EXPECT_TRUE(frames.ended());
}

}  // namespace
}  // namespace quillomar::host

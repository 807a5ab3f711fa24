#include "host/video/frame_broadcast.h"

#include <gtest/gtest.h>

#include <deque>
#include <latch>
#include <thread>

#include "base/testing/eventually.h"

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

/// Returns the scripted answers in order, and then repeats the last one. Blocks until `begin` is
/// released.
class ScriptedStream : public VideoStream {
 public:
    ScriptedStream(std::deque<Answer> answers, std::latch& begin)
        : answers_(std::move(answers)), begin_(begin) {}
    Answer next_frame() override {
        begin_.wait();
        Answer next = answers_.front();
        if (answers_.size() > 1) answers_.pop_front();
        return next;
    }
    Outcome<CaptureError> set_frame_rate(std::uint32_t) override { return {}; }
    Outcome<CaptureError> set_resolution(std::uint32_t, std::uint32_t) override { return {}; }
    CaptureStats stats() const override { return {}; }

 private:
    std::deque<Answer> answers_;
    std::latch& begin_;
};

struct Capture {
    std::latch begin{1};
    std::unique_ptr<FrameBroadcast> frames;

    explicit Capture(std::deque<Answer> answers)
        : frames(FrameBroadcast::start(std::make_unique<ScriptedStream>(std::move(answers), begin)).value()) {
        begin.count_down();
    }

    SharedFrame next() { return frames->recv_until(base::monotonic_now() + testing::kTimeout); }
};

TEST(FrameBroadcast, RepeatsTheLastFrameWhileNothingChanges) {
    Capture capture(
        {kNothingNew, frame(1), kNothingNew, fail(CaptureError(Backpressure{3})), frame(2), kBroken});
    const SharedFrame first = capture.next();
    ASSERT_TRUE(first);
    EXPECT_EQ(first->captured_at_us, 1u);
    EXPECT_EQ(capture.next(), first) << "the same frame, not a copy";
    EXPECT_EQ(capture.next(), first);
    EXPECT_EQ(capture.next()->captured_at_us, 2u);
}

TEST(FrameBroadcast, SlowReaderGetsTheNewestFrames) {
    std::deque<Answer> answers;
    for (std::uint64_t i = 1; i <= 10; ++i) answers.push_back(frame(i));
    answers.push_back(kBroken);
    Capture capture(std::move(answers));
    while (!capture.frames->failure()) std::this_thread::sleep_for(1ms);
    std::vector<std::uint64_t> kept;
    while (const SharedFrame next = capture.next()) kept.push_back(next->captured_at_us);
    EXPECT_EQ(kept, (std::vector<std::uint64_t>{7, 8, 9, 10}));
    EXPECT_TRUE(capture.frames->ended());
}

TEST(FrameBroadcast, FailedCaptureEndsWithItsError) {
    Capture capture({kBroken});
    EXPECT_FALSE(capture.next());
    EXPECT_TRUE(capture.frames->ended());
    EXPECT_EQ(base::debug(capture.frames->failure()), "Some(OsError { code: -1, detail: \"display gone\" })");
}

TEST(FrameBroadcast, WaitsForTheFirstFrameOfADisplay) {
    Capture capture({kNothingNew});
    EXPECT_FALSE(capture.frames->recv_until(base::monotonic_now() + 10ms));
    EXPECT_FALSE(capture.frames->ended());
}

}  // namespace
}  // namespace quillomar::host

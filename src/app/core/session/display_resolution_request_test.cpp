#include "app/core/session/display_resolution_request.h"

#include <gtest/gtest.h>

#include "app/core/session/testing/shown_session.h"

namespace quillomar::app::testing {
namespace {

using Ask = call::session_set_display_resolution;
using Outcome = ResolutionOutcome;

class DisplayResolutionRequestTest : public ::testing::Test, protected ShownSession {
 protected:
    /// Simulates a report of a host that numbers its reports.
    void report(int width, int height, int request) {
        const auto polls = library.calls<call::session_receive_video_frame>().size();
        library.answer<call::session_receive_video_frame>(
            {.supported_resolutions = bridge::SupportedResolutions{.display_index = 2,
                                                                   .original_width = 1920,
                                                                   .original_height = 1080,
                                                                   .current_width = width,
                                                                   .current_height = height,
                                                                   .current_pixel_width = width,
                                                                   .current_pixel_height = height,
                                                                   .current_hidpi = false,
                                                                   .request_id = request}});
        wait_until([&] { return library.calls<call::session_receive_video_frame>().size() > polls; });
    }
    void fail_oldest() {
        library.answer<Ask>({.error = bridge::ConnectErrorInfo{{}, "session", ""}});
        for (int round = 0; round < 5; ++round) QCoreApplication::processEvents();
    }

    static constexpr ResolutionChoice kSmaller{.display_index = 1,
                                               .width = 1280,
                                               .height = 720,
                                               .variant = ResolutionVariant::OneToOne,
                                               .request_hidpi = false};
    DisplayResolutionRequestTracker& tracker = session.display_resolution;
};

TEST_F(DisplayResolutionRequestTest, ReportOfTheHostDecidesTheOutcome) {
    report(1920, 1080, 0);
    tracker.request_display_resolution(kSmaller);
    EXPECT_EQ(library.calls<Ask>().back(), Ask::Arguments(7, 1U, 1280U, 720U, false, false, 1U));
    EXPECT_TRUE(tracker.is_switching());
    report(1280, 720, 1);
    EXPECT_FALSE(tracker.is_pending());
    EXPECT_EQ(tracker.outcome(), Outcome::None);

    tracker.request_display_resolution(std::nullopt);
    EXPECT_EQ(library.calls<Ask>().back(), Ask::Arguments(7, 2U, 0U, 0U, true, true, 2U));
    report(1280, 720, 2);
    EXPECT_EQ(tracker.outcome(), Outcome::Refused);
    EXPECT_GE(library.calls<call::session_apply_video_options>().size(), 1U);
}

TEST_F(DisplayResolutionRequestTest, FailureEndsOnlyItsOwnRequest) {
    tracker.request_display_resolution(kSmaller);
    tracker.request_display_resolution(std::nullopt);
    fail_oldest();
    EXPECT_TRUE(tracker.is_switching());
    fail_oldest();
    EXPECT_FALSE(tracker.is_pending());
    EXPECT_EQ(tracker.outcome(), Outcome::Refused);
}

TEST_F(DisplayResolutionRequestTest, AcceptsALateReport) {
    tracker.time_limit = std::chrono::milliseconds(1);
    tracker.request_display_resolution(kSmaller);
    EXPECT_EQ(std::get<6>(library.calls<Ask>().back()), 0U) << "this host may not support numbered reports";
    EXPECT_TRUE(wait_until([&] { return tracker.outcome() == Outcome::Unconfirmed; }));
    EXPECT_TRUE(tracker.is_pending());
    EXPECT_FALSE(tracker.is_switching());
    report(1280, 720, 0);
    EXPECT_FALSE(tracker.is_pending());
    EXPECT_EQ(tracker.outcome(), Outcome::None);
}

TEST(DisplayRequestNumber, WrapsAroundTo1) {
    for (const auto& [last, next] : {std::pair(0, 1), {1, 2}, {65'534, 65'535}, {65'535, 1}})
        EXPECT_EQ(next_display_request_number(last), next);
}

}  // namespace
}  // namespace quillomar::app::testing

#include "app/core/session/session_video_options.h"

#include <gtest/gtest.h>

#include "app/core/session/testing/shown_session.h"

namespace quillomar::app::testing {
namespace {

using Apply = call::session_apply_video_options;
using Preset = bridge::QualityPresetDto;

class SessionVideoOptionsTest : public ::testing::Test, protected ShownSession {
 protected:
    SessionVideoOptionsTest() {
        session.update_view_size({1600, 900}, 1);
        process_pending_events();
    }
    void process_pending_events() {
        for (int round = 0; round < 5; ++round) QCoreApplication::processEvents();
    }
    void answer(const bridge::OperationResult& result) {
        library.answer<Apply>(result);
        process_pending_events();
    }
    std::size_t calls() const { return library.calls<Apply>().size(); }
    bridge::VideoOptions newest() const { return std::get<1>(library.calls<Apply>().back()); }

    SessionVideoOptions& options = session.video_options;
};

TEST_F(SessionVideoOptionsTest, SendsOnlyChangedOptions) {
    EXPECT_EQ(newest().quality_preset, Preset::Best);
    EXPECT_EQ(newest().max_long_edge, 1600);
    EXPECT_EQ(newest().custom_ratio, 0.67);
    options.set_quality_preset(Preset::Low);
    options.set_quality_preset(Preset::Balanced);
    const auto before = calls();
    answer({});
    EXPECT_EQ(calls(), before + 1) << "changes during a request are sent together";
    EXPECT_EQ(newest().quality_preset, Preset::Balanced);
    answer({});
    options.set_quality_preset(Preset::Balanced);
    EXPECT_EQ(calls(), before + 1);

    for (const auto& [factor, is_new] : {std::pair(0.6701, true), {0.6704, false}, {0.6706, true}}) {
        const auto count = calls();
        options.set_bitrate_factor(factor);
        EXPECT_EQ(calls(), count) << "the slider is still being dragged";
        options.apply_video_options();
        EXPECT_EQ(calls(), count + is_new) << factor;
        if (is_new) answer({});
    }
    EXPECT_EQ(newest().quality_preset, Preset::Custom);
}

TEST_F(SessionVideoOptionsTest, ResendsOptionsAfterAnAbsenceAndInANewSession) {
    library.answer_always<Apply>({});
    process_pending_events();
    auto before = calls();
    session.set_away(true);
    session.set_away(false);
    process_pending_events();
    EXPECT_EQ(calls(), before + 1);

    session.set_session(8);
    process_pending_events();
    EXPECT_EQ(calls(), before + 2);
    EXPECT_EQ(std::get<0>(library.calls<Apply>().back()), 8);

    session.end();
    options.set_quality_preset(Preset::Low);
    EXPECT_EQ(calls(), before + 2);
}

TEST_F(SessionVideoOptionsTest, ShowsAFailureAndRetriesTheSameOptions) {
    const auto before = calls();
    answer({.error = bridge::ConnectErrorInfo{{}, "invalid_video_options", "too small"}});
    EXPECT_EQ(session.link.status_text().to_string(), "Failed to apply video options: too small");
    options.apply_video_options();
    EXPECT_EQ(calls(), before + 1);
}

}  // namespace
}  // namespace quillomar::app::testing

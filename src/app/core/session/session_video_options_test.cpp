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
        settle();
    }
    void settle() {
        for (int round = 0; round < 5; ++round) QCoreApplication::processEvents();
    }
    void answer(const bridge::OperationResult& result) {
        library.answer<Apply>(result);
        settle();
    }
    std::size_t asked() const { return library.asked<Apply>().size(); }
    bridge::VideoOptions newest() const { return std::get<1>(library.asked<Apply>().back()); }

    SessionVideoOptions& options = session.video_options;
};

TEST_F(SessionVideoOptionsTest, SendsOnlyChangedOptions) {
    EXPECT_EQ(newest().quality_preset, Preset::Best);
    EXPECT_EQ(newest().max_long_edge, 1600);
    EXPECT_EQ(newest().custom_ratio, 0.67);
    options.set_quality_preset(Preset::Low);
    options.set_quality_preset(Preset::Balanced);
    const auto before = asked();
    answer({});
    EXPECT_EQ(asked(), before + 1) << "changes during a request are sent together";
    EXPECT_EQ(newest().quality_preset, Preset::Balanced);
    answer({});
    options.set_quality_preset(Preset::Balanced);
    EXPECT_EQ(asked(), before + 1);

    for (const auto& [factor, is_news] : {std::pair(0.6701, true), {0.6704, false}, {0.6706, true}}) {
        const auto count = asked();
        options.set_bitrate_factor(factor);
        EXPECT_EQ(asked(), count) << "the slider is still being dragged";
        options.apply_video_options();
        EXPECT_EQ(asked(), count + is_news) << factor;
        if (is_news) answer({});
    }
    EXPECT_EQ(newest().quality_preset, Preset::Custom);
}

TEST_F(SessionVideoOptionsTest, ResendsOptionsAfterAnAbsenceAndInANewSession) {
    library.answer_always<Apply>({});
    settle();
    auto before = asked();
    session.set_away(true);
    session.set_away(false);
    settle();
    EXPECT_EQ(asked(), before + 1);

    session.set_session(8);
    settle();
    EXPECT_EQ(asked(), before + 2);
    EXPECT_EQ(std::get<0>(library.asked<Apply>().back()), 8);

    session.end();
    options.set_quality_preset(Preset::Low);
    EXPECT_EQ(asked(), before + 2);
}

TEST_F(SessionVideoOptionsTest, ShowsAFailureAndRetriesTheSameOptions) {
    const auto before = asked();
    answer({.error = bridge::ConnectErrorInfo{{}, "invalid_video_options", "too small"}});
    EXPECT_EQ(session.link.status_text().now(), "Failed to apply video options: too small");
    options.apply_video_options();
    EXPECT_EQ(asked(), before + 1);
}

}  // namespace
}  // namespace quillomar::app::testing

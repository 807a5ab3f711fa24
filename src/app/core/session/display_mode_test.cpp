#include "app/core/session/display_mode.h"

#include <gtest/gtest.h>

namespace quillomar::app {
namespace {

using bridge::SupportedResolutions;
using enum ResolutionVariant;
using enum ResolutionOutcome;

TEST(DisplayModeTest, IsReportedOrInferredFromTheModes) {
    SupportedResolutions report{
        .modes = {{.width = 1920, .height = 1080, .hidpi = true}, {.width = 1280, .height = 720}},
        .current_width = 1920,
        .current_height = 1080};
    EXPECT_EQ(current_display_mode(report), (DisplayModeSnapshot{1920, 1080, Hidpi, 3840, 2160, true}));
    report.modes.push_back({.width = 1920, .height = 1080});
    EXPECT_EQ(current_display_mode(report), (DisplayModeSnapshot{1920, 1080, {}, 0, 0, false}));
    report.current_hidpi = false;
    report.current_pixel_width = 1920;
    report.current_pixel_height = 1080;
    EXPECT_EQ(current_display_mode(report), (DisplayModeSnapshot{1920, 1080, OneToOne, 1920, 1080, false}));
    EXPECT_EQ(current_display_mode({}), std::nullopt);
}

TEST(DisplayModeTest, OutdatedReportsAreIgnored) {
    const struct {
        int last, number;
        bool accepted;
    } cases[] = {{65534, 3, true}, {10, 9, false},   {10, 10, true},   {10, 0, false},
                 {0, 0, true},     {0, 40000, true}, {1, 32769, false}};
    for (const auto& [before, number, accepted] : cases) {
        int last = before;
        EXPECT_EQ(accept_supported_resolutions({.request_id = number}, last), accepted) << number;
        EXPECT_EQ(last, accepted && number != 0 ? number : before);
    }
}

TEST(DisplayModeTest, ReportCompletesTheRequest) {
    SupportedResolutions report{.original_width = 800,
                                .original_height = 600,
                                .current_width = 1280,
                                .current_height = 720,
                                .current_pixel_width = 1280,
                                .current_pixel_height = 720,
                                .current_hidpi = false,
                                .request_id = 5};
    DisplayModeRequest request{.width = 1280, .height = 720, .variant = OneToOne, .number = 5};
    EXPECT_EQ(settle_display_resolution_request(request, report), None);
    request.variant = Hidpi;
    EXPECT_EQ(settle_display_resolution_request(request, report), Refused);
    request.number = 6;
    EXPECT_EQ(settle_display_resolution_request(request, report), std::nullopt)
        << "the report answers another request";

    request = {.restore = true};
    EXPECT_EQ(settle_display_resolution_request(request, report), std::nullopt);
    report.current_width = 800;
    report.current_height = 600;
    EXPECT_EQ(settle_display_resolution_request(request, report), None);
}

}  // namespace
}  // namespace quillomar::app

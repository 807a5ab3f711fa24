#include "app/core/session/resolution_offers.h"

#include <gmock/gmock.h>

namespace quillomar::app {
namespace {

using ::testing::ElementsAre;

bridge::SupportedResolutionMode mode(int width, int height, bool hidpi = false, int scale = 0) {
    return {.width = width,
            .height = height,
            .hidpi = hidpi,
            .pixel_width = scale * width,
            .pixel_height = scale * height};
}

std::vector<std::string> labels(const bridge::SupportedResolutions& report) {
    std::vector<std::string> all;
    for (const ResolutionOffer& offer : build_resolution_offers(report))
        all.push_back(offer_label(offer).to_string().toStdString());
    return all;
}

TEST(ResolutionOffersTest, GiveEachNameToTheClosestSize) {
    set_language(Language::English);
    const bridge::SupportedResolutions report{
        .modes = {mode(1440, 900), mode(5120, 2880), mode(2560, 1440), mode(2560, 1600), mode(0, 1080)},
        .current_hidpi = false};
    EXPECT_THAT(labels(report), ElementsAre("2.5K 2560×1600 · sends 2560×1600",
                                            "2K 2560×1440 · sends 2560×1440", "1440×900 · sends 1440×900"));
    const bridge::SupportedResolutions two{.modes = {mode(1920, 1200), mode(1920, 1080)},
                                           .current_hidpi = false};
    EXPECT_THAT(labels(two), ElementsAre("1080P 1920×1080 · sends 1920×1080"));
}

TEST(ResolutionOffersTest, ShowTheVariantIfThereAreBoth) {
    set_language(Language::English);
    bridge::SupportedResolutions report{.modes = {mode(1920, 1080), mode(1920, 1080, true, 2)},
                                        .current_hidpi = true};
    EXPECT_THAT(labels(report), ElementsAre("1080P 1920×1080 HiDPI · sends 3840×2160",
                                            "1080P 1920×1080 1:1 · sends 1920×1080"));
    const auto offers = build_resolution_offers(report);
    EXPECT_TRUE(offers[0].choice.request_hidpi);
    EXPECT_FALSE(offers[1].choice.request_hidpi);

    report.current_hidpi.reset();  // an older host
    EXPECT_THAT(labels(report), ElementsAre("1080P 1920×1080 · sends ≈3840×2160"));
}

TEST(ResolutionOffersTest, DescribeTheCurrentMode) {
    set_language(Language::English);
    const bridge::SupportedResolutions report{.modes = {mode(1920, 1080), mode(1920, 1080, true, 2)},
                                              .current_hidpi = true};
    const auto offers = build_resolution_offers(report);
    DisplayModeSnapshot current{.width = 1920,
                                .height = 1080,
                                .variant = ResolutionVariant::OneToOne,
                                .pixel_width = 1920,
                                .pixel_height = 1080};
    EXPECT_EQ(current_mode_label(current, offers).to_string(), "1080P 1920×1080 1:1 · sends 1920×1080");
    current.width = 1600;
    current.inferred = true;
    EXPECT_EQ(current_mode_label(current, offers).to_string(), "1600×1080 1:1 · sends ≈1920×1080");
    EXPECT_EQ(current_mode_label({.width = 1600, .height = 900}, offers).to_string(), "1600×900");
}

TEST(ResolutionOffersTest, TheOriginalModeCanBeRestoredWhenOnlyTheVariantDiffers) {
    bridge::SupportedResolutions report{
        .original_width = 1920, .original_height = 1080, .current_width = 1920, .current_height = 1080};
    EXPECT_FALSE(can_restore_original(report));
    report.current_hidpi = true;
    EXPECT_FALSE(can_restore_original(report)) << "the host hasn't reported the original variant";
    report.original_hidpi = false;
    EXPECT_TRUE(can_restore_original(report));
}

}  // namespace
}  // namespace quillomar::app

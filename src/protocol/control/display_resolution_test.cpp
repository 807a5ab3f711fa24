#include "protocol/control/display_resolution.h"

#include <gtest/gtest.h>

namespace quillomar::protocol {
namespace {

std::string refusal(std::string_view text) {
    return "Err(ControlDisplayResolution(" + base::debug_text(text) + "))";
}

TEST(SetDisplayResolution, NeedsASizeUnlessItResets) {
    constexpr std::string_view kNoSize = "width/height must be non-zero unless reset flag is set";
    EXPECT_EQ(base::debug(SetDisplayResolutionBody::make(0, 1920, 0, 0, true)), refusal(kNoSize));
    EXPECT_EQ(base::debug(SetDisplayResolutionBody::decode(Bytes{0, 0, 0, 0, 1, 2})), refusal(kNoSize));

    auto reset = SetDisplayResolutionBody::make(0, 0, 0, SetDisplayResolutionBody::kReset, true).value();
    EXPECT_TRUE(reset.reset() && reset.prefer_hidpi());
    EXPECT_EQ(reset.encode(), (Bytes{0, 0, 0, 0, 0, 3}));
    EXPECT_EQ(SetDisplayResolutionBody::decode(reset.encode()), reset);

    EXPECT_EQ(base::debug(SetDisplayResolutionBody::decode(Bytes{0, 0, 1, 0, 1, 4})),
              refusal("unknown set-display-resolution flags: 0x4"));
    EXPECT_EQ(base::debug(SetDisplayResolutionBody::decode(Bytes(7))),
              refusal("invalid set-display-resolution body length: 7"));
}

SupportedResolutionsBody one_mode() {
    SupportedResolutionsBody body;
    body.modes = {{1920, 1080, 60, true}};
    body.original_width = body.current_width = 1920;
    body.original_height = body.current_height = 1080;
    return body;
}

SupportedResolutionsBody one_mode_with_pixels() {
    SupportedResolutionsBody body = one_mode();
    body.pixels = {{3840, 2160}, true, true, 5, {{3840, 2160}}};
    return body;
}

TEST(SupportedResolutions, IncompleteListsAreNeitherSentNorAccepted) {
    EXPECT_EQ(one_mode().encode().value().size(), 18u);
    EXPECT_EQ(one_mode_with_pixels().encode().value().size(), 33u);

    struct Case {
        void (*corrupt)(SupportedResolutionsBody&);
        std::string_view text;
    };
    for (const Case& c : {
             Case{[](auto& body) { body.modes.clear(); }, "supported-resolutions modes must not be empty"},
             Case{[](auto& body) { body.modes[0].height = 0; }, "supported mode dimensions must be non-zero"},
             Case{[](auto& body) { body.pixels->modes.clear(); },
                  "supported-resolutions trailer must describe every mode"},
             Case{[](auto& body) { body.pixels->modes[0].width = 0; },
                  "supported-resolutions pixel dimensions must be non-zero"},
             Case{[](auto& body) { body.current_height = 0; },
                  "original/current dimensions must be non-zero"},
             Case{[](auto& body) {
                      body.modes.resize(65536, body.modes[0]);
                      body.pixels.reset();
                  },
                  "too many supported modes"},
             Case{[](auto& body) {
                      body.modes.resize(16382, body.modes[0]);
                      body.pixels->modes.resize(16382, body.pixels->modes[0]);
                  },
                  "pixel record too long"},
         }) {
        SupportedResolutionsBody body = one_mode_with_pixels();
        c.corrupt(body);
        EXPECT_EQ(base::debug(body.encode()), refusal(c.text));
    }
    EXPECT_EQ(base::debug(SupportedResolutionsBody::decode(Bytes(11))),
              refusal("supported-resolutions modes must not be empty"));
}

TEST(SupportedResolutions, TrailerRecordsAreCheckedOrSkipped) {
    const Bytes plain = one_mode().encode().value();
    const Bytes with_pixels = one_mode_with_pixels().encode().value();
    auto with_trailer = [](Bytes body, const Bytes& trailer) {
        body.insert(body.end(), trailer.begin(), trailer.end());
        return base::debug(SupportedResolutionsBody::decode(body));
    };
    auto later_kind = SupportedResolutionsBody::decode(plain);
    EXPECT_EQ(with_trailer(plain, {9, 0, 2, 1, 1, 9, 0, 0}), base::debug(later_kind));
    EXPECT_EQ(with_trailer(plain, {1, 0}), refusal("truncated trailer record header: 2 byte(s)"));
    EXPECT_EQ(with_trailer(plain, {9, 0, 2, 1}), refusal("trailer record 9 overruns the body"));
    EXPECT_EQ(with_trailer(plain, {1, 0, 2, 1, 1}),
              refusal("pixel record length mismatch: expected 12, got 2"));
    EXPECT_EQ(with_trailer(with_pixels, Bytes(with_pixels.begin() + 18, with_pixels.end())),
              refusal("repeated pixel record"));

    Bytes spoilt = with_pixels;
    spoilt[26] = 2;
    EXPECT_EQ(with_trailer(spoilt, {}), refusal("invalid original hidpi flag"));
    spoilt[25] = 2;
    EXPECT_EQ(with_trailer(spoilt, {}), refusal("invalid current hidpi flag"));
    spoilt[9] = 2;
    EXPECT_EQ(with_trailer(spoilt, {}), refusal("invalid hidpi flag"));
    spoilt[2] = 4;
    EXPECT_EQ(with_trailer(spoilt, {}),
              refusal("supported-resolutions length mismatch: expected 39, got 33"));
    EXPECT_EQ(with_trailer(Bytes(10), {}), refusal("supported-resolutions body too short: 10"));
}

}  // namespace
}  // namespace quillomar::protocol

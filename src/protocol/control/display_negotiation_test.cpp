#include "protocol/control/display_negotiation.h"

#include <gtest/gtest.h>

namespace quillomar::protocol {
namespace {

HintBody full_hd_hint() {
    HintBody hint;
    hint.hint_id = 1;
    hint.logical_width = 1920;
    hint.logical_height = 1080;
    hint.physical_width = 3840;
    hint.physical_height = 2160;
    hint.dpi_scale_x1000 = 2000;
    hint.monitor_id = "primary";
    return hint;
}

TEST(DisplayHint, RejectsFieldsOutOfRange) {
    struct Case {
        void (*change)(HintBody&);
        std::string_view expected;
    };
    for (
        const Case& c : {
            Case{[](HintBody& hint) { hint.physical_width = 3841; }, ""},
            Case{[](HintBody& hint) { hint.monitor_id = std::string(32, 'm'); }, ""},
            Case{[](HintBody& hint) { hint.logical_width = 0; },
                 "Err(InvalidField { field: \"logical_width\", reason: \"must be 1..=16384\" })"},
            Case{[](HintBody& hint) { hint.logical_height = 16385; },
                 "Err(InvalidField { field: \"logical_height\", reason: \"must be 1..=16384\" })"},
            Case{[](HintBody& hint) { hint.dpi_scale_x1000 = 499; },
                 "Err(InvalidField { field: \"dpi_scale_x1000\", reason: \"must be 500..=4000\" })"},
            Case{[](HintBody& hint) { hint.refresh_hz = 241; },
                 "Err(InvalidField { field: \"refresh_hz\", reason: \"must be 1..=240\" })"},
            Case{[](HintBody& hint) { hint.monitor_id = std::string(33, 'm'); },
                 "Err(FieldTooLong { field: \"monitor_id\", got: 33, max: 32 })"},
            Case{
                [](HintBody& hint) { hint.physical_width = 3842; },
                "Err(InvalidField { field: \"physical_*\", reason: \"must equal logical * dpi_scale / 1000 ± 1\" })"},
        }) {
        HintBody hint = full_hd_hint();
        c.change(hint);
        auto encoded = hint.encode();
        if (c.expected.empty()) {
            EXPECT_EQ(HintBody::decode(encoded.value()), hint);
        } else {
            EXPECT_EQ(base::debug(encoded), c.expected);
        }
    }
}

TEST(DisplayHint, RejectsMalformedHints) {
    const Bytes valid = full_hd_hint().encode().value();
    ASSERT_EQ(valid.size(), 44u);
    auto changed = [&valid](std::size_t at, std::uint8_t value) {
        Bytes payload = valid;
        payload[at] = value;
        return base::debug(HintBody::decode(payload));
    };
    EXPECT_EQ(changed(0, 2), "Err(InvalidField { field: \"hint.kind\", reason: \"expected 1\" })");
    EXPECT_EQ(changed(1, 5), "Err(BadReserved { got: 5 })");
    EXPECT_EQ(changed(3, 41), "Err(LengthMismatch { declared: 41, actual: 40 })");
    EXPECT_EQ(changed(32, 8), "Err(Truncated { field: \"monitor_id\", need: 41, have: 40 })");
    EXPECT_EQ(changed(32, 5), "Err(TrailingBytes { count: 2 })");
    EXPECT_EQ(changed(40, 7),
              "Err(InvalidField { field: \"reason\", reason: \"unknown display-hint reason\" })");
    EXPECT_EQ(base::debug(HintBody::decode(Bytes{1, 0, 0})),
              "Err(Truncated { field: \"hint_envelope\", need: 4, have: 3 })");
    EXPECT_EQ(base::debug(HintBody::decode(Bytes{1, 0, 0, 1, 0})),
              "Err(Truncated { field: \"hint_body\", need: 33, have: 1 })");
}

TEST(DisplayAck, ContainsTheNegotiatedValues) {
    AckBody ack;
    ack.result_code = AckResult::AcceptedClamped;
    EXPECT_EQ(display_negotiation_from_ack(ack), (DisplayNegotiation{"AcceptedClamped", {0, 0, 1, 1}, 0, 0}));
    ack.width = 1280;
    ack.height = 720;
    EXPECT_EQ(display_negotiation_from_ack(ack).rect, (DisplayRect{0, 0, 1280, 720}));
    ack.rect = DisplayRect{10, 20, 1920, 1080};
    EXPECT_EQ(display_negotiation_from_ack(ack),
              (DisplayNegotiation{"AcceptedClamped", {10, 20, 1920, 1080}, 1280, 720}));

    Bytes encoded = ack.encode();
    encoded[28] = 6;
    EXPECT_EQ(base::debug(AckBody::decode(encoded)),
              "Err(InvalidField { field: \"result_code\", reason: \"unknown result discriminator\" })");
}

TEST(DisplaySizeChanged, ReasonIsCheckedBeforeTheSize) {
    DisplaySizeChangedBody body;
    body.width = 1;
    body.height = 16384;
    Bytes encoded = body.encode().value();
    encoded[11] = 0;
    EXPECT_EQ(base::debug(DisplaySizeChangedBody::decode(encoded).error()),
              "InvalidField { field: \"width\", reason: \"must be 1..=16384\" }");
    encoded[17] = 6;
    EXPECT_EQ(base::debug(DisplaySizeChangedBody::decode(encoded).error()),
              "InvalidField { field: \"reason\", reason: \"unknown display-size reason\" }");
    encoded.push_back(0);
    EXPECT_EQ(base::debug(DisplaySizeChangedBody::decode(encoded).error()),
              "LengthMismatch { declared: 24, actual: 25 }");
    body.height = 16385;
    EXPECT_EQ(base::debug(body.encode()),
              "Err(InvalidField { field: \"height\", reason: \"must be 1..=16384\" })");
}

}  // namespace
}  // namespace quillomar::protocol

#include <functional>
#include <map>

#include "base/testing/vectors.h"
#include "protocol/control/control_close.h"
#include "protocol/control/display_negotiation.h"
#include "protocol/control/display_resolution.h"
#include "protocol/control/host_info.h"
#include "protocol/control/test_delay.h"
#include "protocol/control/video_options.h"
#include "protocol/input/input_ack.h"
#include "protocol/input/input_events.h"
#include "protocol/video/cursor.h"

namespace quillomar::protocol {
namespace {

using testing::Json;
using testing::vector_bytes;

template <typename T>
T value_of(T value) {
    return value;
}
template <typename T, typename E>
T value_of(std::expected<T, E> result) {
    return result.value();
}

/// Checks that the fields of a test vector are encoded to its bytes and decoded from them, or that decoding
/// returns the vector's error.
template <typename Message>
void check(const Json& vector, const std::function<Message(const Json&)>& message_of) {
    Bytes bytes = vector_bytes(vector.at("bytes"));
    auto decoded = Message::decode(bytes);
    if (vector.contains("error")) {
        if constexpr (requires { decoded.error(); }) {
            ASSERT_FALSE(decoded);
            EXPECT_EQ(base::debug(decoded.error()), vector.at("error").get<std::string>());
        } else {
            ADD_FAILURE() << "this message has no errors";
        }
        return;
    }
    Message message = message_of(vector.at("fields"));
    EXPECT_EQ(base::to_hex(value_of(message.encode())), base::to_hex(bytes));
    EXPECT_TRUE(value_of(decoded) == message);
}

/// The checks by message type. The vectors' names begin with it.
using Checks = std::map<std::string, std::function<void(const Json&)>>;

template <typename Message>
std::function<void(const Json&)> with(Message (*message_of)(const Json&)) {
    return [message_of](const Json& vector) { check<Message>(vector, message_of); };
}

void check_all(const std::string& file, const Checks& checks) {
    for (const Json& vector : testing::load_vectors(file)) {
        std::string name = vector.at("name");
        SCOPED_TRACE(name);
        checks.at(name.substr(0, name.find(':')))(vector);
    }
}

SupportedResolutionsBody::PixelSize pixel_size(const Json& pair) { return {pair.at(0), pair.at(1)}; }

SupportedResolutionsBody supported_resolutions(const Json& f) {
    SupportedResolutionsBody body;
    body.display_index = f.at("display_index");
    for (const Json& mode : f.at("modes")) {
        body.modes.push_back({mode.at(0), mode.at(1), mode.at(2), mode.at(3) == 1});
    }
    body.original_width = f.at("original").at(0);
    body.original_height = f.at("original").at(1);
    body.current_width = f.at("current").at(0);
    body.current_height = f.at("current").at(1);
    const Json& p = f.at("pixels");
    body.pixels = {{p.at("current_width"), p.at("current_height")},
                   p.at("current_hidpi") == 1,
                   p.at("original_hidpi") == 1,
                   p.at("tag"),
                   {}};
    for (const Json& size : p.at("modes")) body.pixels->modes.push_back(pixel_size(size));
    return body;
}

HintBody hint(const Json& f) {
    return {f.at("hint_id"),         f.at("logical_width"),   f.at("logical_height"), f.at("physical_width"),
            f.at("physical_height"), f.at("dpi_scale_x1000"), f.at("refresh_hz"),     f.at("color_depth"),
            f.at("monitor_id"),      f.at("reason")};
}

AckBody display_ack(const Json& f) {
    AckBody ack{f.at("hint_id"),
                f.at("width"),
                f.at("height"),
                f.at("physical_width"),
                f.at("physical_height"),
                f.at("dpi_scale_x1000"),
                f.at("refresh_hz"),
                f.at("result_code"),
                0,
                {}};
    const Json& rect = f.at("rect");
    if (!rect.is_null()) ack.rect = DisplayRect{rect.at(0), rect.at(1), rect.at(2), rect.at(3)};
    return ack;
}

TEST(ControlMessages, MatchTheTestVectors) {
    check_all(
        "vectors/control.json",
        {
            {"ControlTestDelay", with<TestDelayBody>([](const Json& f) {
                 return TestDelayBody{f.at("flags"), f.at("probe_id"), f.at("probe_sent_us"), f.at("bitrate"),
                                      f.at("loss_permille")};
             })},
            {"ControlVideoOptions", with<VideoOptionsBody>([](const Json& f) {
                 return VideoOptionsBody{f.at("flags"),         f.at("preset"),      f.at("codec"),
                                         f.at("max_long_edge"), f.at("ratio_milli"), f.at("fps_milli")};
             })},
            {"ControlSetDisplayResolution", with<SetDisplayResolutionBody>([](const Json& f) {
                 return SetDisplayResolutionBody{f.at("display_index"), f.at("width"), f.at("height"),
                                                 f.at("flags"), f.at("display_request_seq")};
             })},
            {"ControlSupportedResolutions", with(supported_resolutions)},
            {"ControlHostInfo", with<HostInfoBody>([](const Json& f) {
                 return HostInfoBody{
                     {f.at("major"), f.at("minor"), f.at("patch")}, f.at("platform"), f.at("capabilities")};
             })},
            {"ControlHostInfoRequest",
             with<HostInfoRequestBody>([](const Json& f) { return HostInfoRequestBody{f.at("value")}; })},
            {"ControlClose", with<ControlCloseBody>([](const Json& f) {
                 return ControlCloseBody{f.at("code").get<std::uint16_t>(),
                                         f.at("detail").get<std::uint16_t>()};
             })},
            {"DisplayCapabilityHint", with(hint)},
            {"DisplayCapabilityAck", with(display_ack)},
            {"DisplaySizeChanged", with<DisplaySizeChangedBody>([](const Json& f) {
                 return DisplaySizeChangedBody{f.at("change_id"),    f.at("width"),  f.at("height"),
                                               f.at("change_flags"), f.at("reason"), f.at("change_extra"),
                                               f.at("time_us")};
             })},
            {"ControlCursorShape", with<CursorShape>([](const Json& f) {
                 return CursorShape{f.at("shape_id"),   f.at("hotspot").at(0), f.at("hotspot").at(1),
                                    f.at("size").at(0), f.at("size").at(1),    vector_bytes(f.at("rgba"))};
             })},
        });
}

decltype(InputEventPacket::body) event_body(const Json& f) {
    switch (f.at("kind").get<EventKind>()) {
        case EventKind::Keyboard:
            return KeyboardPayload{f.at("hid_usage"), f.at("logical_codepoint"), f.at("action"),
                                   f.at("key_extra_1"), f.at("key_extra_2")};
        case EventKind::Mouse:
            return MousePayload{f.at("action"),  f.at("buttons"), f.at("x"),      f.at("y"),
                                f.at("spare_1"), f.at("spare_2"), f.at("spare_3")};
        case EventKind::Scroll:
            return ScrollPayload{f.at("axis"),    f.at("phase"), f.at("delta_x"),
                                 f.at("delta_y"), f.at("x"),     f.at("y")};
        case EventKind::Touch: {
            TouchPayload touch{f.at("action"), {}};
            for (const Json& c : f.at("contacts")) {
                touch.contacts.push_back({c.at("contact_id"), c.at("x"), c.at("y"), c.at("contact_value"),
                                          c.at("contact_byte_1"), c.at("contact_byte_2"),
                                          c.at("contact_flags")});
            }
            return touch;
        }
        case EventKind::Pen: break;
    }
    return PenPayload{f.at("action"),
                      f.at("pen_scalar_1"),
                      f.at("x"),
                      f.at("y"),
                      f.at("pen_word"),
                      f.at("pen_scalar_2"),
                      f.at("pen_scalar_3"),
                      f.at("pen_scalar_4"),
                      f.at("buttons"),
                      f.at("eraser") == 1};
}

TEST(InputMessages, MatchTheTestVectors) {
    check_all(
        "vectors/input.json",
        {
            {"InputEvent", with<InputEventPacket>([](const Json& f) {
                 return InputEventPacket{f.at("event_id"), f.at("client_time_us"), f.at("extra_1"),
                                         f.at("extra_2"),  f.at("modifiers"),      f.at("semantic_flags"),
                                         event_body(f)};
             })},
            {"InputAck", with<InputAck>([](const Json& f) {
                 return InputAck{f.at("status"), f.at("first_event_id"), f.at("last_event_id"), 0, 0, 0};
             })},
        });
}

}  // namespace
}  // namespace quillomar::protocol

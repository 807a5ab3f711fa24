#include <fmt/format.h>
#include <unistd.h>

#include <charconv>
#include <cmath>
#include <cstring>
#include <iostream>
#include <map>
#include <nlohmann/json.hpp>

#include "base/hex.h"
#include "base/stored_file.h"
#include "base/strings.h"
#include "base/utf8.h"
#include "client/connect/connect.h"
#include "client/connect/host_version_floor.h"
#include "client/video/codec_choice.h"
#include "fetch.h"
#include "picture_file.h"
#include "program.h"
#include "transport/connect_error.h"
#include "viewer.h"

/// A controller without a window. Executes commands from standard input, one per line, and answers each with
/// "ok" or "failed: ...". At the end, prints the session's statistics as a line of JSON.
namespace quillomar::e2e {
namespace {

using client::session_command::Input;
using protocol::InputEventPacket;
using protocol::KeyEventAction;
using protocol::PointerAction;

constexpr std::string_view kUsage =
    "usage: quillomar-controller HOST_ID [ADDRESS] [--key=HEX|--password=TEXT|--code=TEXT]\n"
    "If ADDRESS is missing, a relay looks up the host.\n"
    "Commands on standard input, one per line:\n"
    "  text TEXT        types the text\n"
    "  press|down|up K  a key: a letter, a digit, Enter, Tab, Shift ..., or its HID usage\n"
    "  move X Y         moves the pointer to this position in the video frame\n"
    "  button MASK      holds these mouse buttons: 1 for left, 2 for right, 0 for none\n"
    "  wheel DX DY      turns the wheel, in pixels\n"
    "  copy TEXT        copies the text to the host's clipboard\n"
    "  paste FILE       writes the newest text of the host's clipboard to a file\n"
    "  fetch PATH DIR   downloads a file or folder that the host shares\n"
    "  wait SECONDS     waits\n"
    "  display W H      changes the resolution of the host's display for this session\n"
    "  codec NAME       switches to vp9, vp8, h264 or h265\n"
    "  save FILE        writes the newest video frame with the pointer as PNG\n";

const std::map<std::string, std::uint32_t, std::less<>> kKeys = {
    {"Enter", 0x28}, {"Escape", 0x29},  {"Backspace", 0x2A}, {"Tab", 0x2B},
    {"Space", 0x2C}, {"Right", 0x4F},   {"Left", 0x50},      {"Down", 0x51},
    {"Up", 0x52},    {"Control", 0xE0}, {"Shift", 0xE1},     {"Alt", 0xE2}};

const std::map<std::string, VideoCodec, std::less<>> kCodecs = {{"vp9", VideoCodec::Vp9},
                                                                {"vp8", VideoCodec::Vp8},
                                                                {"h264", VideoCodec::H264},
                                                                {"h265", VideoCodec::H265}};

/// Timeout for actions that always succeed: much more than they take on a busy machine.
constexpr Duration kTimeout = 25s;

struct Failure {
    std::string text;
};

/// Returns the video frame with the pointer, as a user would see it.
Picture picture_with_pointer(const client::VideoFrame& frame) {
    Picture picture{frame.picture.width, frame.picture.height, *frame.picture.bgra};
    const auto& shape = frame.context.cursor_shape;
    const auto& position = frame.context.cursor_position;
    if (shape && position) {
        draw_image(picture, std::int64_t{position->x} - shape->hotspot_x,
                   std::int64_t{position->y} - shape->hotspot_y, shape->width, shape->rgba);
    }
    return picture;
}

double number(std::string_view text) {
    double value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc() || end != text.data() + text.size())
        throw Failure{"not a number: " + std::string(text)};
    return value;
}

std::uint32_t key_usage(std::string_view name) {
    if (const auto found = kKeys.find(name); found != kKeys.end()) return found->second;
    if (name.size() == 1 && name[0] >= 'a' && name[0] <= 'z') return 4 + name[0] - 'a';
    if (name.size() == 1 && name[0] >= '1' && name[0] <= '9') return 0x1E + name[0] - '1';
    if (name == "0") return 0x27;
    if (const auto usage = name.starts_with("0x") ? base::parse_u64(name.substr(2), 16) : std::nullopt) {
        return static_cast<std::uint32_t>(*usage);
    }
    throw Failure{"no such key: " + std::string(name)};
}

std::int32_t fixed(double value) { return static_cast<std::int32_t>(value * 65536); }

class Controller {
 public:
    Controller(client::Session& session, Viewer& viewer)
        : session_(session), input_(session.command_sender()), viewer_(viewer) {}

    void run(std::string_view line) {
        const std::size_t space = std::min(line.find(' '), line.size());
        const std::string_view command = line.substr(0, space);
        const std::string_view rest = line.substr(std::min(space + 1, line.size()));
        const auto words = base::split_whitespace(rest);
        const auto word = [&](std::size_t index) {
            if (index >= words.size()) throw Failure{"missing argument: " + std::string(line)};
            return words[index];
        };
        if (command == "text") return type(rest);
        if (command == "down") return key(word(0), KeyEventAction::Down);
        if (command == "up") return key(word(0), KeyEventAction::Up);
        if (command == "press") {
            key(word(0), KeyEventAction::Down);
            return key(word(0), KeyEventAction::Up);
        }
        if (command == "move") return move(number(word(0)), number(word(1)));
        if (command == "button") return hold(static_cast<std::uint16_t>(number(word(0))));
        if (command == "wheel") return turn_wheel(number(word(0)), number(word(1)));
        if (command == "copy") return copy(std::string(rest));
        if (command == "paste") return paste(std::string(rest));
        if (command == "fetch") {
            if (const auto fetched = fetch(session_, std::string(word(0)), word(1)); !fetched) {
                throw Failure{fetched.error()};
            }
            return;
        }
        if (command == "wait") {
            std::this_thread::sleep_for(std::chrono::duration<double>(number(word(0))));
            return;
        }
        if (command == "display") return switch_display(number(word(0)), number(word(1)));
        if (command == "codec") return switch_codec(word(0));
        if (command == "save") return save(std::string(rest));
        throw Failure{"no such command: " + std::string(command)};
    }

 private:
    using Body = decltype(InputEventPacket::body);

    void send(Body body) const {
        const auto sent =
            input_.send(Input{{.client_time_us = base::unix_time_us(), .body = std::move(body)}});
        if (!sent) throw Failure{transport::message(sent.error())};
    }

    void type(std::string_view text) const {
        for (std::size_t at = 0; at < text.size();) {
            const base::CodePoint character = base::code_point_at(text, at);
            if (character.length == 0) throw Failure{"the text is not UTF-8"};
            send(protocol::KeyboardPayload{.logical_codepoint = character.value,
                                           .action = KeyEventAction::TextCommit});
            at += character.length;
        }
    }
    void key(std::string_view name, KeyEventAction action) const {
        send(protocol::KeyboardPayload{.hid_usage = key_usage(name), .action = action});
    }
    void move(double x, double y) {
        const auto frame = viewer_.seen().newest;
        const auto& display = frame ? frame->context.display : std::nullopt;
        if (!display) throw Failure{"the host has sent no display position"};
        const auto& [left, top, width, height] = display->rect;
        x_ = static_cast<std::uint32_t>(fixed(left + x * width / frame->picture.width));
        y_ = static_cast<std::uint32_t>(fixed(top + y * height / frame->picture.height));
        send(protocol::MousePayload{.action = PointerAction::Move, .buttons = buttons_, .x = x_, .y = y_});
    }
    void hold(std::uint16_t buttons) {
        const auto action = buttons & ~buttons_ ? PointerAction::ButtonDown : PointerAction::ButtonUp;
        buttons_ = buttons;
        send(protocol::MousePayload{.action = action, .buttons = buttons, .x = x_, .y = y_});
    }
    void turn_wheel(double x, double y) const {
        send(protocol::ScrollPayload{
            .axis = protocol::ScrollAxis::Both, .delta_x = fixed(x), .delta_y = fixed(y), .x = x_, .y = y_});
    }
    void copy(std::string text) const {
        const auto sent = input_.send(client::session_command::Clipboard{std::move(text)});
        if (!sent) throw Failure{transport::message(sent.error())};
    }
    void paste(const std::string& file) const {
        const Instant deadline = base::monotonic_now() + kTimeout;
        std::optional<std::string> text;
        while (!(text = session_.take_clipboard_text())) {
            if (session_.take_clipboard_too_large()) throw Failure{"the text is too large"};
            if (base::monotonic_now() >= deadline) throw Failure{"no text received"};
            std::this_thread::sleep_for(5ms);
        }
        if (!base::store_file(file, bytes_of(*text))) throw Failure{"can't write " + file};
    }
    void switch_display(double width, double height) const {
        const auto request = protocol::SetDisplayResolutionBody::make(
            0, static_cast<std::uint16_t>(width), static_cast<std::uint16_t>(height), 0, true);
        if (!request) throw Failure{base::debug(request.error())};
        const auto sent = input_.send(client::session_command::SetDisplayResolution{*request});
        if (!sent) throw Failure{transport::message(sent.error())};
        const auto shown = [&](const auto& frame) {
            return frame && frame->picture.width == request->width &&
                   frame->picture.height == request->height;
        };
        for (const Instant end = base::monotonic_now() + kTimeout; !shown(viewer_.seen().newest);) {
            if (!viewer_.wait_for_frame(end, viewer_.seen().pictures))
                throw Failure{"the host didn't change the resolution"};
        }
    }
    void switch_codec(std::string_view name) const {
        const auto codec = kCodecs.find(name);
        if (codec == kCodecs.end()) throw Failure{"no such codec: " + std::string(name)};
        client::set_codec_preference(codec->second);
        const auto sent = input_.send(client::session_command::VideoOptions{client::default_video_options()});
        if (!sent) throw Failure{transport::message(sent.error())};
        const auto current = [&] { return session_.video_runtime_stats().counts.codec; };
        for (const Instant end = base::monotonic_now() + kTimeout; current() != codec->second;) {
            if (!viewer_.wait_for_frame(end, viewer_.seen().pictures))
                throw Failure{"the host didn't switch the codec"};
        }
    }
    void save(const std::string& file) const {
        const auto frame = viewer_.seen().newest;
        if (!frame) throw Failure{"no video frame received"};
        if (!write_png(file, picture_with_pointer(*frame))) throw Failure{"can't write " + file};
    }

    client::Session& session_;
    client::SessionCommandSender input_;
    Viewer& viewer_;
    std::uint32_t x_ = 0, y_ = 0;
    std::uint16_t buttons_ = 0;
};

double rounded(double value) { return std::round(value * 10) / 10; }

double milliseconds(Duration duration) {
    return rounded(std::chrono::duration<double, std::milli>(duration).count());
}

std::string figures(const Viewer::Seen& seen, const client::Session& session, Instant start,
                    Instant connected) {
    const client::VideoRuntimeStats stats = session.video_runtime_stats();
    const Spread latency = spread_of(seen.latencies);
    const double seconds = milliseconds(seen.last_at - seen.first_at) / 1e3;
    nlohmann::ordered_json json = {
        {"path", client::connection_path_name(session.path())},
        {"connected_ms", milliseconds(connected - start)},
        {"first_picture_ms", seen.pictures ? milliseconds(seen.first_at - start) : -1},
        {"pictures", seen.pictures},
        {"pictures_per_second", seconds > 0 ? rounded(static_cast<double>(seen.pictures - 1) / seconds) : 0},
        {"round_trip_ms", stats.counts.round_trip ? milliseconds(*stats.counts.round_trip) : -1},
        {"capture_to_picture_ms",
         {{"median", rounded(latency.median)}, {"percentile_95", rounded(latency.percentile_95)}}},
        {"processor_ms", milliseconds(processor_time(::getpid()))}};
    if (seen.lost) json["lost"] = *seen.lost;
    return json.dump();
}

bool read_option(std::string_view argument, client::ConnectParams& request) {
    const auto value = [&](std::string_view name) -> std::optional<std::string_view> {
        if (!argument.starts_with(name)) return std::nullopt;
        return argument.substr(name.size());
    };
    if (const auto hex = value("--key=")) {
        const auto key = base::from_hex(*hex);
        if (!key || key->size() != request.device_signing_key.size()) return false;
        std::copy(key->begin(), key->end(), request.device_signing_key.data());
        return true;
    }
    for (const auto& [name, flags] : {std::pair("--password=", 0), std::pair("--code=", 1)}) {
        if (const auto text = value(name)) {
            request.password =
                protocol::AuthPasswordSubmit{static_cast<std::uint8_t>(flags), {text->begin(), text->end()}};
            return true;
        }
    }
    return false;
}

int run(const std::vector<std::string>& arguments) {
    client::ConnectParams request;
    if (arguments.size() > 1) request.direct_address = base::SocketAddress::parse(arguments[1]);
    crypto::fill_random(request.device_signing_key.mutable_view());
    bool understood = !arguments.empty();
    for (std::size_t i = request.direct_address ? 2 : 1; understood && i < arguments.size(); ++i)
        understood = read_option(arguments[i], request);
    if (!understood) {
        fmt::print(stderr, "{}", kUsage);
        return 2;
    }
    request.host_id = arguments[0];
    request.timeout = request.direct_address ? kTimeout : 3s;  // other network paths may be available

    const Instant start = base::monotonic_now();
    auto connected = client::connect_blocking_with_controller_custody(request);
    if (!connected) {
        fmt::print("failed: {}\n", transport::message(connected.error()));
        return 1;
    }
    client::Session& session = **connected;
    const Instant connected_at = base::monotonic_now();
    if (const auto started = session.start_data_plane(1920, 1080, client::current_host_floor_policy());
        !started) {
        fmt::print("failed: {}\n", transport::message(started.error()));
        return 1;
    }
    std::optional<Viewer> viewer(session);
    if (!viewer->wait_for_frame(base::monotonic_now() + kTimeout)) {
        fmt::print("failed: no video frame: {}\n", viewer->seen().lost.value_or("timed out"));
        return 1;
    }
    fmt::print("ok\n");
    std::fflush(stdout);

    Controller controller(session, *viewer);
    for (std::string line; std::getline(std::cin, line);) {
        try {
            controller.run(line);
            fmt::print("ok\n");
        } catch (const Failure& failure) {
            fmt::print("failed: {}\n", failure.text);
        }
        std::fflush(stdout);
    }
    const Viewer::Seen seen = viewer->seen();
    viewer.reset();
    fmt::print("{}\n", figures(seen, session, start, connected_at));
    return 0;
}

}  // namespace
}  // namespace quillomar::e2e

int main(int count, char** values) {
    const std::vector<std::string> arguments(values + 1, values + count);
    // All users of this computer can read the arguments of a running program, so overwrite the secrets.
    for (char** value = values + 1; value < values + count; ++value) {
        if (char* const secret = std::strchr(*value, '='))
            std::fill(secret + 1, secret + std::strlen(secret), '*');
    }
    return quillomar::e2e::run(arguments);
}

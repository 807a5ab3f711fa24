#include <gmock/gmock.h>

#include <fstream>

#include "base/files.h"
#include "platform/clipboard.h"
#include "session_calls.h"

namespace quillomar::e2e {
namespace {

TEST_F(SessionCalls, ShowTheScreenAndSendInput) {
    const auto connected = connect(1);
    ASSERT_TRUE(connected.session) << connected.error->message;
    const std::int64_t id = connected.session->id;
    EXPECT_EQ(ask<call::session_crypto>(id), "X25519+ML-KEM-768");
    EXPECT_EQ(ask<call::session_pop_info>(id), std::nullopt);
    EXPECT_EQ(ask<call::session_attach_display_texture>(id, 1).error_text,
              "zq_vtex_present is not in this app (texture bridge missing)");

    window->fill(0, 0, kWidth, kHeight, 0x204080);
    LentFrameInfo frame{};
    const auto is_blue = [&](const bridge::VideoFrameResult& updates) {
        if (!updates.frame) return false;
        EXPECT_EQ(updates.frame->display_path, bridge::DisplayPathDto::FrameSlot);
        EXPECT_EQ(ClientLibrary::loaded().acquire_frame(id, &frame), kLoanDone);
        EXPECT_EQ(frame.sequence, static_cast<std::uint64_t>(updates.frame->slot_frame_id));
        const std::uint8_t* const corner = frame.data + (kHeight - 1) * frame.stride;
        const bool blue = std::abs(corner[0] - 0x80) < 8 && std::abs(corner[2] - 0x20) < 8;
        EXPECT_EQ(ClientLibrary::loaded().release_frame(id, frame.lease_key), kLoanDone);
        return blue;
    };
    EXPECT_TRUE(poll_until(id, is_blue));
    EXPECT_EQ(std::pair(frame.width, frame.height), std::pair(kWidth, kHeight));

    const auto send_input = [&](bridge::InputEvent event) {
        EXPECT_FALSE(ask<call::session_send_input_event>(id, event).error);
    };
    send_input({.kind = bridge::InputEventKind::Mouse, .x = 300 << 16, .y = 200 << 16});
    for (const auto action : {bridge::PointerActionDto::ButtonDown, bridge::PointerActionDto::ButtonUp}) {
        const bool down = action == bridge::PointerActionDto::ButtonDown;
        send_input({.kind = bridge::InputEventKind::Mouse,
                    .pointer_action = action,
                    .buttons = down,
                    .x = 310 << 16,
                    .y = 220 << 16});
    }
    EXPECT_THAT(window->events(2), ::testing::ElementsAre("+1", "-1"));
    EXPECT_EQ(std::pair(window->pointer_x(), window->pointer_y()), std::pair(310, 220));
    const std::u32string text = U"Grüße, 世界!";
    for (const char32_t character : text) {
        send_input({.kind = bridge::InputEventKind::Keyboard,
                    .code_point = static_cast<std::int32_t>(character),
                    .key_action = bridge::KeyAction::TextCommit});
    }
    EXPECT_EQ(window->typed(16), "Grüße, 世界!");

    const auto clipboard = platform::open_clipboard().value();
    clipboard->set_text("from the host");
    EXPECT_TRUE(
        poll_until(id, [](const auto& updates) { return updates.clipboard_text == "from the host"; }));
    EXPECT_FALSE(ask<call::session_send_clipboard_text>(id, "from the controller").error);
    EXPECT_TRUE(poll_until(id, [&](const auto&) { return clipboard->text() == "from the controller"; }));

    const auto stats = ask<call::session_stats>(id);
    EXPECT_GT(stats.frames_to_display, 0);
    EXPECT_EQ(stats.width, static_cast<std::int32_t>(kWidth));
    EXPECT_NE(stats.codec, "—");

    const auto refusal = [&](double ratio, std::int32_t long_edge) {
        const auto result = ask<call::session_apply_video_options>(
            id, bridge::VideoOptions{.custom_ratio = ratio, .max_long_edge = long_edge});
        return result.error ? result.error->code : "";
    };
    EXPECT_EQ(refusal(0.05, 0), "invalid_video_options");
    EXPECT_EQ(refusal(1.0, 300), "invalid_video_options");
    EXPECT_EQ(refusal(1.0, -1), "");

    EXPECT_FALSE(ask<call::session_disconnect>(id).error);
    EXPECT_EQ(ask<call::session_disconnect>(id).error->code, "invalid_session");
    EXPECT_EQ(ask<call::session_receive_video_frame>(id).error->message,
              "session handle not found: " + std::to_string(id));
    EXPECT_EQ(ask<call::quillomar_get_session_crypto>(), std::nullopt);
}

TEST_F(SessionCalls, FirstFrameHasTheSizeOfItsView) {
    view_width = 400;
    const auto has_one_keyframe = [&] {
        const std::size_t start = host->transcript().size();
        const std::int64_t id = connect(1).session.value().id;
        EXPECT_TRUE(
            poll_until(id, [](const auto& updates) { return updates.frame && updates.frame->width == 400; }));
        const bridge::VideoOptions options{
            .quality_preset = bridge::QualityPresetDto::Low, .custom_ratio = 1, .max_long_edge = 400};
        EXPECT_FALSE(ask<call::session_apply_video_options>(id, options).error);
        EXPECT_TRUE(host->line_with("applied preset=Low")) << "the stream continues unchanged";
        EXPECT_FALSE(ask<call::session_disconnect>(id).error);
        const std::string output = host->transcript().substr(start);
        return output.find("keyframe queued") == output.rfind("keyframe queued");
    };
    // On a busy machine, the host may receive the size of the view too late for the first frame.
    EXPECT_TRUE(testing::eventually("a session with a single keyframe", has_one_keyframe));
}

TEST_F(SessionCalls, FramesFitIntoAViewOfAnotherShape) {
    view_width = 640;
    view_height = 360;
    const std::int64_t id = connect(1).session.value().id;
    EXPECT_TRUE(poll_until(id, [](const auto& updates) {
        return updates.frame && updates.frame->width == 480 && updates.frame->height == 360;
    }));
}

TEST_F(SessionCalls, EndASessionAfterSendingAllInput) {
    const std::int64_t id = connect(1).session.value().id;
    const std::string text(200, 'a');
    bridge::InputEvent event{.kind = bridge::InputEventKind::Keyboard,
                             .code_point = 'a',
                             .key_action = bridge::KeyAction::TextCommit};
    Bytes arguments;
    base::pack(arguments, std::tuple(id, event));
    std::vector<std::int64_t> sent;
    for (std::size_t i = 0; i < text.size(); ++i)
        sent.push_back(ClientLibrary::loaded().begin(call::session_send_input_event::kNumber, arguments));
    EXPECT_FALSE(ask<call::session_disconnect>(id).error);
    for (const std::int64_t port : sent) EXPECT_EQ(ClientLibrary::loaded().finish(port), Bytes{0});
    EXPECT_EQ(window->typed(text.size()), text);
}

TEST_F(SessionCalls, FetchFilesThatTheHostShares) {
    const std::string text = "Grüße\n";
    std::filesystem::create_directory(shared_ / "docs");
    std::ofstream(shared_ / "docs/a.txt") << text;
    const auto connected = connect(1);
    ASSERT_TRUE(connected.session) << connected.error->message;
    const std::int64_t id = connected.session->id;
    const auto granted = ask<call::session_file_open>(id).info;
    ASSERT_TRUE(granted);
    EXPECT_TRUE(granted->list_granted && granted->read_granted);
    const auto names = [&](const std::string& path, int limit) {
        std::vector<std::string> found;
        const auto listed = ask<call::session_file_list_directory>(id, "shared", path, 0, limit, false);
        for (const auto& entry : listed.page->entries) found.push_back(entry.name);
        return found;
    };
    EXPECT_THAT(names("", 500), ::testing::ElementsAre("docs"));
    EXPECT_THAT(names("docs", 0), ::testing::ElementsAre("a.txt"));
    EXPECT_THAT(names("", -10), ::testing::Contains(::testing::HasSubstr("a.txt")));

    testing::TemporaryFolder here;
    const auto fetch = [&](const std::string& path) {
        const auto started = ask<call::session_start_file_pull>(id, "shared", path, here.path(), "b.txt", 0);
        EXPECT_FALSE(started.error);
        bridge::FileTransferStatus status;
        EXPECT_TRUE(testing::eventually("the end of " + path, [&] {
            status = ask<call::session_file_transfer_status>(started.transfer_id).status.value();
            return status.state >= bridge::FileTransferStateDto::Completed;
        }));
        return status;
    };
    EXPECT_EQ(fetch("docs/none").state, bridge::FileTransferStateDto::Failed);
    const auto fetched = fetch("docs/a.txt");
    EXPECT_EQ(fetched.state, bridge::FileTransferStateDto::Completed);
    EXPECT_EQ(fetched.sha256_hex, base::to_hex(crypto::default_suite().transcript_hash(bytes_of(text))));
    EXPECT_EQ(base::read_text_file(fetched.local_path.value(), 100), text);

    EXPECT_EQ(ask<call::session_cancel_file_transfer>(id + 1, fetched.transfer_id).error->code,
              "invalid_session");
    EXPECT_FALSE(ask<call::session_cancel_file_transfer>(id, fetched.transfer_id).error);
    EXPECT_EQ(ask<call::session_file_transfer_status>(fetched.transfer_id).status, fetched);
    EXPECT_EQ(ask<call::session_file_transfer_status>(1).error->message, "transfer not found");
    EXPECT_EQ(ask<call::session_start_file_pull>(id, "shared", "docs/a.txt", " ", "b", 0).error->message,
              "destination_dir and destination_basename are required");
    EXPECT_FALSE(ask<call::session_disconnect>(id).error);
}

}  // namespace
}  // namespace quillomar::e2e

/*
 * Sends the pointer's shape and position over a session link as frames are captured, and repeats
 * the shape at growing intervals. update() passes a changed picture to send_shape(), which encodes
 * it and keeps the chunks, so that repeat_shape() can send them again without the picture. The ID
 * of the sent shape is set only after all chunks went out, and repeats start only once there is
 * one.
 */
#include "host/video/cursor_sender.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/sip_hash.h"
#include "host/link/control_messages.h"

namespace quillomar::host {
namespace {

using protocol::CursorPosition;
using protocol::CursorShape;
using protocol::CursorShapeChunk;

constexpr Duration kFirstRepeat = 250ms;
constexpr Duration kMaxRepeatInterval = 8s;

// Multiplies in 64 bits before dividing, so the product can't overflow 32 bits: 960 in a frame
// 1920 wide becomes 640 at an encoded width of 1280. A source size of 0 leaves the position
// unscaled instead of dividing by zero.
std::uint32_t scaled(std::int32_t position, std::uint32_t from, std::uint32_t to) {
    const std::int64_t result = from == 0 ? position : std::int64_t{position} * to / from;
    return static_cast<std::uint32_t>(result);
}

}  // namespace

std::uint64_t cursor_id(const platform::PointerPicture& picture) {
    Bytes bytes;
    // The 16 bytes are four fields of two bytes and the eight-byte length of the pixels.
    bytes.reserve(16 + picture.rgba.size());
    auto little_endian = [&](std::uint64_t value, int size) {
        for (; size > 0; --size, value >>= 8) bytes.push_back(static_cast<std::uint8_t>(value));
    };
    for (const std::uint16_t field : {picture.width, picture.height, picture.hotspot_x, picture.hotspot_y}) {
        little_endian(field, 2);
    }
    little_endian(picture.rgba.size(), 8);
    base::ByteWriter(bytes).bytes(picture.rgba);
    return base::sip_hash_13(bytes);
}

// Returns true if a new shape or position was sent. Only a failed position is returned as an
// error; a failed shape is logged.
std::expected<bool, std::string> CursorSender::update(SessionLink& link, PlatformBackend& backend,
                                                      const CapturedFrame& frame, codec::Size encoded) {
    const auto shape_before = sent_id_;
    auto picture = backend.pointer_picture();
    // The picture is remembered only if send_shape() returns true, so a failed send is tried again
    // on a later frame. Encoding failures also return true, because the same picture would fail
    // again.
    if (picture && picture != last_picture_ && send_shape(link, *picture, frame.captured_at_us)) {
        last_picture_ = std::move(picture);
    }
    const bool shape_is_new = sent_id_ != shape_before;
    if (!frame.cursor_position) return shape_is_new;
    const auto [x, y] = *frame.cursor_position;
    const CursorPosition position{scaled(x, frame.width, encoded.width),
                                  scaled(y, frame.height, encoded.height)};
    if (position == sent_position_) return shape_is_new;
    sent_position_ = position;
    TRY_DO(send_cursor_position(link, position, frame.captured_at_us));
    return true;
}

bool CursorSender::send_shape(SessionLink& link, const platform::PointerPicture& picture,
                              std::uint64_t time_us) {
    const std::uint64_t id = cursor_id(picture);
    // This happens when the pointer returns to the sent shape after a picture that couldn't be
    // encoded.
    if (id == sent_id_) return true;
    const CursorShape shape{.shape_id = id,
                            .hotspot_x = picture.hotspot_x,
                            .hotspot_y = picture.hotspot_y,
                            .width = picture.width,
                            .height = picture.height,
                            .rgba = picture.rgba};
    const auto encoded = shape.encode();
    if (!encoded) {
        log_failure(picture, "encode", encoded.error());
        return true;
    }
    auto chunks = CursorShape::split_into_chunks(id, *encoded);
    if (!chunks) {
        log_failure(picture, "chunk", chunks.error());
        return true;
    }
    chunks_ = *std::move(chunks);
    // A new shape starts again with the shortest wait, counted from the next call of
    // repeat_shape().
    repeat_after_ = kFirstRepeat;
    repeat_at_.reset();
    if (!send_chunks(link, time_us)) return false;
    sent_id_ = id;
    return true;
}

bool CursorSender::send_chunks(SessionLink& link, std::uint64_t time_us) const {
    for (const CursorShapeChunk& chunk : chunks_) {
        // Each chunk goes out twice, so the loss of one copy doesn't leave a hole in the shape.
        for (int copy = 0; copy < 2; ++copy) {
            if (auto sent = send_cursor_shape_chunk(link, chunk, time_us); !sent) {
                fmt::print(stderr, "    [cursor] chunk send failed: {}\n", sent.error());
                return false;
            }
        }
    }
    return true;
}

void CursorSender::repeat_shape(SessionLink& link, Instant now) {
    if (!sent_id_) return;
    if (!repeat_at_) repeat_at_ = now + repeat_after_;
    if (now < *repeat_at_) return;
    send_chunks(link, base::unix_time_us());
    // The waits double from 250 ms through 500 ms, 1, 2 and 4 s to 8 s and then stay there, even
    // if a repeat fails.
    repeat_after_ = std::min(2 * repeat_after_, kMaxRepeatInterval);
    repeat_at_ = now + repeat_after_;
}

void CursorSender::log_failure(const platform::PointerPicture& picture, std::string_view step,
                               const protocol::ProtocolError& error) {
    // std::exchange sets the flag and returns its old value, so only the first failure is logged,
    // whatever the picture or step.
    if (std::exchange(failure_logged_, true)) return;
    fmt::print(stderr, "    [cursor] cannot {} cursor id={} size={}x{}: {}\n", step, cursor_id(picture),
               picture.width, picture.height, base::debug(error));
}

}  // namespace quillomar::host

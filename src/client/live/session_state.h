#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>

#include "base/guarded.h"
#include "base/poll.h"
#include "client/link/connection_path.h"
#include "client/live/inbound_state.h"
#include "client/live/input_window.h"
#include "client/video/decode_job.h"
#include "protocol/control/codec_capabilities.h"
#include "protocol/control/video_options.h"

namespace quillomar::client {

/// What the client thinks of the host's version. Only an accepted host gets input and shows pictures.
enum class HostVerdict : std::uint8_t { Pending = 0, Accepted = 1, Refused = 2 };

/// The frame rate of a session whose view nobody sees, in thousandths.
constexpr std::uint16_t kHiddenFpsMilli = 2000;

/// A codec's place in a set of codecs.
constexpr std::uint8_t codec_bit(protocol::VideoCodec codec) {
    return static_cast<std::uint8_t>(1 << static_cast<std::uint8_t>(codec));
}

/// What a new session asks of its host.
protocol::VideoOptionsBody default_video_options();

/// What the threads of one session share: its handle, the senders of commands and the I/O loop.
struct SessionState {
    explicit SessionState(ConnectionPath taken) : path(taken) {}

    const ConnectionPath path;
    base::Guarded<SessionInboundState> inbound;
    base::Guarded<InputPendingWindow> input;
    base::Guarded<protocol::VideoOptionsBody> video_options{default_video_options()};
    base::Guarded<std::optional<protocol::CodecCapabilities>> host_codecs;
    base::Guarded<std::optional<VideoFrame>> newest_frame;

    std::atomic<HostVerdict> verdict = HostVerdict::Pending;
    std::atomic<std::uint8_t> failing_codecs = 0;  ///< set of those whose decoder keeps failing here
    std::atomic<bool> visible = true;
    std::atomic<std::uint16_t> visible_fps_milli = 0;  ///< what the decoder keeps up with; 0: unknown

    // The I/O loop ends the session soon after `closing` is set.
    std::atomic<std::uint16_t> close_code = protocol::ControlCloseBody::kNormal;
    std::atomic<bool> closing = false;
    const std::shared_ptr<base::Waker> io_waker = std::make_shared<base::Waker>();  ///< ends the loop's wait

    /// A reliable stream: nothing on it is ever repaired.
    bool over_tcp_relay() const { return path == ConnectionPath::RelayTcp; }
};

}  // namespace quillomar::client

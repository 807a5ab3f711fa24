#include "transport/handshake_wait.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/clock.h"
#include "base/result.h"
#include "protocol/handshake/handshake_chunks.h"

namespace quillomar::transport {

using protocol::CandidateNonce;
using protocol::Frame;
using protocol::PayloadType;

namespace {

constexpr Duration kWait = 5s;
constexpr std::size_t kMaxSkipped = 256;
constexpr std::size_t kMaxMessageLen = 65536;
constexpr const char* kStray = "stray/undecodable frame(s), timed out";

/// A frame that is skipped. `reason` is part of the error message if too many frames are skipped.
struct Skipped {
    std::string reason;
};
using Judged = std::variant<Frame, Skipped>;

Skipped stale(std::string_view last) { return {fmt::format("stale frame(s), last got {}", last)}; }

bool is_handshake_type(PayloadType type) {
    return (type >= PayloadType::HsClientHello && type <= PayloadType::HsChunk) ||
           type == PayloadType::HsHelloRetryCookie;
}

bool answers_other_attempt(const Frame& frame, const CandidateNonce& nonce) {
    if (frame.payload_type == PayloadType::HsHelloRetryCookie) {
        const auto retry = protocol::parse_hello_retry_cookie(frame.payload);
        return !retry || retry->candidate_nonce != nonce;
    }
    return frame.payload_type == PayloadType::HsHostHello &&
           protocol::is_host_hello_of_other_attempt(frame.payload, nonce);
}

/// Decides for each received frame whether it is the expected message. Joins the chunks of long messages.
class MessageFilter {
 public:
    MessageFilter(const HandshakeLink& link, PayloadType expected, const CandidateNonce* nonce)
        : link_(link), expected_(expected), nonce_(nonce) {}

    std::expected<Judged, ConnectError> judge(DrainedFrame received) {
        if (const auto* unknown = std::get_if<UnknownType>(&received)) {
            return stale(fmt::format("unknown payload_type 0x{:x}", unknown->code));
        }
        Frame frame = std::get<Frame>(std::move(received));
        if (frame.payload_type == PayloadType::HsChunk) return join(std::move(frame));
        return judge_message(std::move(frame));
    }

 private:
    std::expected<Judged, ConnectError> join(Frame frame) {
        auto chunk = protocol::HsChunkPacket::decode(frame.payload);
        if (!chunk) return Skipped{kStray};
        auto joined = reassembler_.feed(*std::move(chunk));
        if (!joined) return Skipped{kStray};
        if (!*joined) return stale(base::debug(PayloadType::HsChunk));
        auto& message = **joined;
        const auto type = protocol::payload_type_from_u16(message.inner_payload_type);
        if (!type)
            return stale(
                fmt::format("unknown HsChunk inner payload_type 0x{:x}", message.inner_payload_type));
        frame.payload_type = *type;
        frame.payload = std::move(message.bytes);
        return judge_message(std::move(frame));
    }

    std::expected<Judged, ConnectError> judge_message(Frame frame) const {
        const std::string type = base::debug(frame.payload_type);
        if (nonce_ && frame.connection_id == link_.connection_id) {
            if (frame.payload_type == PayloadType::HsCandidateFailed) {
                return fail(connect_error::HostAuthorizationDenied{});
            }
            if (answers_other_attempt(frame, *nonce_)) return stale(type);
        }
        const bool repeated =
            std::ranges::find(link_.received_messages, frame.payload) != link_.received_messages.end();
        if (repeated) return stale(type);
        if (frame.payload_type == expected_) return frame;
        if (is_handshake_type(frame.payload_type)) {
            return fail(
                connect_error::Rendezvous{fmt::format("expected {}, got {}", base::debug(expected_), type)});
        }
        return stale(type);
    }

    const HandshakeLink& link_;
    PayloadType expected_;
    const CandidateNonce* nonce_;
    protocol::HsChunkReassembler reassembler_{kMaxMessageLen};
};

}  // namespace

std::expected<Frame, ConnectError> recv_expect_draining_stale_with_nonce(HandshakeLink& link,
                                                                         PayloadType expected,
                                                                         const CandidateNonce* nonce) {
    const Instant deadline = base::monotonic_now() + kWait;
    MessageFilter filter(link, expected, nonce);
    std::size_t skipped = 0;
    std::size_t strays = 0;
    auto gave_up = [&](std::string_view reason) {
        return fail(connect_error::Rendezvous{
            fmt::format("expected {}, skipped {} {}", base::debug(expected), skipped + strays, reason)});
    };
    while (base::monotonic_now() < deadline) {
        auto received = link.transport.recv_frame_for_handshake_drain(base::monotonic_now() + link.timeout);
        if (!received) {
            if (is_timeout(received.error())) break;
            const auto* io = std::get_if<connect_error::Io>(&received.error());
            if (!io) return fail(received.error());
            return fail(connect_error::Rendezvous{
                fmt::format("waiting for {} after skipping {} stale frame(s): {}", base::debug(expected),
                            skipped + strays, io->error.message())});
        }
        if (std::holds_alternative<Stray>(*received)) {  // anyone can send any number of them
            ++strays;
            continue;
        }
        TRY(Judged judged, filter.judge(*std::move(received)));
        if (auto* frame = std::get_if<Frame>(&judged)) return std::move(*frame);
        ++skipped;
        if (skipped >= kMaxSkipped || base::monotonic_now() >= deadline) {
            return gave_up(std::get<Skipped>(judged).reason);
        }
    }
    return gave_up("stale frame(s), timed out");
}

}  // namespace quillomar::transport

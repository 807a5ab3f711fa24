#include "transport/password_authorization.h"

#include <sodium.h>

#include "base/clock.h"
#include "base/result.h"

namespace quillomar::transport {

using connect_error::Protocol;
using protocol::AuthPasswordResult;
using protocol::Channel;
using protocol::Frame;
using protocol::PayloadType;

namespace {

constexpr std::size_t kMaxPlaintextFrames = 255;
constexpr Duration kWholeExchange = 30s;  ///< limits the exchange even if forged answers keep arriving

std::expected<Frame, ConnectError> sealed_submission(std::uint64_t connection_id, ChannelCipher& to_host,
                                                     const protocol::AuthPasswordSubmit& password) {
    const auto submission = protocol::encode_auth_password_submit(password);
    if (!submission) return fail(Protocol{submission.error()});
    Frame frame;
    frame.connection_id = connection_id;
    frame.session_marker = Frame::kMarkerV2;
    frame.seq = to_host.next_send_seq(Channel::Control);
    frame.payload_type = PayloadType::AuthPassword;
    // encrypted in place, so that no copy remains in memory
    frame.payload.reserve(submission->size() + crypto::kAeadTagLen);
    frame.payload.assign(submission->begin(), submission->end());
    if (const auto sealed = to_host.encrypt_frame(frame); !sealed) {
        sodium_memzero(frame.payload.data(), frame.payload.size());
        return fail(connect_error::Session{sealed.error()});
    }
    return frame;
}

/// Returns true for the errors that forged and repeated frames cause, which don't end the exchange.
bool is_harmless(const SessionError& error) {
    return std::holds_alternative<session_error::AeadOpenFailed>(error) ||
           std::holds_alternative<session_error::SequenceBelowFloor>(error) ||
           std::holds_alternative<session_error::DuplicateSequence>(error);
}

Outcome<ConnectError> judge_result(ByteView payload) {
    const auto result = protocol::parse_auth_password_result(payload);
    if (!result) return fail(Protocol{"authorization password result malformed"});
    switch (result->code) {
        case AuthPasswordResult::Code::Accepted: return {};
        case AuthPasswordResult::Code::Denied: return fail(Protocol{"authorization password denied"});
        case AuthPasswordResult::Code::LockedOut: break;
    }
    return fail(Protocol{"authorization password locked out"});
}

}  // namespace

Outcome<ConnectError> authorize_with_password(HandshakeLink& link, ChannelCipher& to_host,
                                              ChannelCipher& to_controller,
                                              const protocol::AuthPasswordSubmit& password) {
    TRY(const Frame submission, sealed_submission(link.connection_id, to_host, password));
    TRY_DO(link.transport.send_frame(submission));

    const Instant deadline = base::monotonic_now() + kWholeExchange;
    std::size_t plaintext_frames = 0;
    while (base::monotonic_now() < deadline) {
        TRY(Frame frame, recv_expect_draining_stale_with_nonce(link, PayloadType::AuthPassword, nullptr));
        if ((frame.flags & Frame::kFlagEncrypted) == 0) {
            if (++plaintext_frames > kMaxPlaintextFrames) break;
            continue;
        }
        const auto opened = to_controller.decrypt_frame(frame);
        if (opened) return judge_result(frame.payload);
        if (!is_harmless(opened.error())) return fail(connect_error::Session{opened.error()});
    }
    return fail(Protocol{"authorization password result not seen before drain cap"});
}

}  // namespace quillomar::transport

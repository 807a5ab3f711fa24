#include "client/connect/udp_handshake.h"

#include <fmt/format.h>

#include <algorithm>
#include <thread>

#include "transport/connection_diagnostics.h"

namespace quillomar::client {
namespace {

using protocol::PayloadType;
using transport::ConnectError;
using transport::DrainedFrame;
namespace connect_error = transport::connect_error;

constexpr std::size_t kReceiveBuffer = 4 << 20;

/// Time that the host may need for an answer in the first attempt. Each further attempt allows 75 ms more.
constexpr Duration kHostResponseTime = 150ms;
constexpr Duration kAttemptInterval = 150ms;
constexpr int kTries = 4;  ///< per message of an attempt
/// With a password, messages are repeated more often instead of starting another attempt: a host accepts only
/// one unauthenticated controller per address, and may still be busy with the previous attempt.
constexpr int kTriesWithPassword = 10;
constexpr int kRejections = 3;                 ///< a host may need a moment to end its last session
constexpr Duration kPathCheckInterval = 10ms;  ///< interval of checks for an answer on another path

/// Returns true for frames of the session. The host has then already started it, but its last handshake
/// message got lost.
bool belongs_to_session(const DrainedFrame& received) {
    const auto* frame = std::get_if<protocol::Frame>(&received);
    return frame != nullptr && (frame->flags & protocol::Frame::kFlagEncrypted) != 0 &&
           frame->payload_type != PayloadType::AuthPassword;
}

/// Returns true if the error was caused by a message that doesn't match the handshake. Anyone on the network
/// can forge such a message.
bool may_be_forged(const ConnectError& error) {
    return std::holds_alternative<connect_error::Protocol>(error) ||
           std::holds_alternative<connect_error::Rendezvous>(error) ||
           std::holds_alternative<connect_error::Crypto>(error) ||
           std::holds_alternative<connect_error::HostKeyExposureUpgradeRequired>(error);
}

/// One attempt at the handshake over a network that loses and reorders datagrams. Repeats the last message
/// until there is an answer, but gives up soon, because not every host answers a message twice.
class Attempt : public transport::UdpFrameTransport {
 public:
    struct Limits {
        int tries;  ///< per message
        Duration host_response_time;
        Instant start;  ///< start of the first attempt
        Instant first_answer;
        Instant deadline;
    };
    Attempt(const ConnectionAttempt& connection_attempt, const base::SocketAddress& host,
            const protocol::CandidateNonce& nonce, const Limits& limits)
        : UdpFrameTransport(connection_attempt.socket, host),
          attempt_(connection_attempt),
          nonce_(nonce),
          limits_(limits),
          answer_time_(limits.host_response_time) {}

    Outcome<ConnectError> send_frame(const protocol::Frame& frame) override {
        last_ = frame;
        sent_at_ = base::monotonic_now();
        // Some hosts end the session if they receive another ClientAuth after they have accepted the first
        // one.
        repeat_every_ =
            frame.payload_type == PayloadType::HsClientAuth ? answer_time_ : limits_.host_response_time;
        repeat_at_ = sent_at_ + repeat_every_;
        const int tries = is_first_hello() ? kTries : limits_.tries;
        give_up_at_ = is_first_hello() ? limits_.first_answer : limits_.deadline;
        if (!password_sent()) give_up_at_ = std::min(give_up_at_, sent_at_ + tries * answer_time_);
        return UdpFrameTransport::send_frame(frame);
    }

    std::expected<DrainedFrame, ConnectError> recv_frame_for_handshake_drain(Instant deadline) override {
        if (host_auth_received_ && early_finished_) return *std::exchange(early_finished_, std::nullopt);
        auto arrived = receive(deadline);
        if (!arrived && denial_ && !attempt_.other_path_answered_first()) {
            timed_out_ = false;
            return *std::exchange(denial_, std::nullopt);
        }
        TRY(DrainedFrame received, std::move(arrived));
        const auto* frame = std::get_if<protocol::Frame>(&received);
        if (frame == nullptr) return received;
        const PayloadType type = frame->payload_type;
        if (type == PayloadType::HsClientHello || type == PayloadType::HsClientAuth)
            return transport::Stray{};  // only controllers send these
        const bool denies = type == PayloadType::HsCandidateFailed;
        if (denies ||
            (type == PayloadType::HsHostHello && !protocol::parse_host_hello_v2(frame->payload, nonce_))) {
            // Hosts send a denial in reply to a ClientAuth or to the cookie, and a HostHello in reply to the
            // cookie. Hosts of other versions send one that can't be parsed. But anyone on the network can
            // forge both, so they only count if no other answer follows by the time at which the host's own
            // answer is due.
            const bool is_due = denies ? !password_sent() : !auth_sent();
            if (!is_due || is_first_hello() || frame->connection_id != last_.connection_id)
                return transport::Stray{};
            denial_ = *frame;
            give_up_at_ = std::min(give_up_at_, answer_due());
            return transport::Stray{};
        }
        if (auto refusal = refusal_in(*frame); refusal && answered_ && !password_sent()) {
            // Anyone on the network can forge a refusal, so a genuine answer may still arrive.
            refusal_ = std::move(refusal);
            give_up_at_ = std::min(give_up_at_, answer_due());
        }
        if (type == PayloadType::HsHelloRetryCookie) {
            // A host that receives the first hello twice sends two cookies.
            if (!is_first_hello()) return transport::Stray{};
            if (!attempt_.claim_first_answer()) return give_up();
            answered_ = true;
            const Instant now = base::monotonic_now();
            const auto retry = protocol::parse_hello_retry_cookie(frame->payload);
            if (retry && retry->candidate_nonce == nonce_) {
                answer_time_ += now - sent_at_;
            } else {  // answer to an earlier attempt: the round trip takes longer than expected
                give_up_at_ = std::min(limits_.deadline, now + (now - limits_.start));
            }
        }
        // Ignore the host's answers to earlier attempts.
        if (type == PayloadType::HsHostAuth && !protocol::is_host_auth_v2(frame->payload, nonce_))
            return transport::Stray{};
        if (type == PayloadType::HsFinished && !protocol::is_finished_v2(frame->payload, nonce_))
            return transport::Stray{};
        if (type == PayloadType::HsHostAuth) host_auth_received_ = true;
        if (type != PayloadType::HsFinished || host_auth_received_) return received;
        early_finished_ = *frame;
        return transport::Stray{};
    }

    /// Returns true if the password has been sent. No other attempt may follow then: the host limits the
    /// number of attempts, and a one-time code may already be used up.
    bool password_sent() const { return last_.payload_type == PayloadType::AuthPassword; }
    /// Returns true if the host's identity was verified and the controller has sent its proof of identity.
    bool auth_sent() const { return last_.payload_type != PayloadType::HsClientHello; }
    /// Returns a refusal that seems to be from the host. It isn't authenticated.
    const std::optional<ConnectError>& refusal() const { return refusal_; }
    /// Returns true if the host has answered the first message.
    bool answered() const { return answered_; }
    /// Returns true if the attempt has ended because there was no answer.
    bool timed_out() const { return timed_out_; }

 private:
    bool is_first_hello() const { return last_.seq == 1 && last_.payload_type == PayloadType::HsClientHello; }
    /// Returns the time by which the host's own answer arrives if the message that was just received is
    /// forged.
    Instant answer_due() const {
        return std::max(base::monotonic_now() + limits_.host_response_time, sent_at_ + answer_time_);
    }

    std::unexpected<ConnectError> give_up() {
        timed_out_ = true;
        return fail(ConnectError(connect_error::Io{base::IoError::bare(base::IoErrorKind::TimedOut)}));
    }

    std::expected<DrainedFrame, ConnectError> receive(Instant deadline) {
        while (true) {
            const Instant now = base::monotonic_now();
            if (now >= std::min(give_up_at_, deadline) || attempt_.other_path_answered_first())
                return give_up();
            if (now >= repeat_at_) {
                TRY_DO(UdpFrameTransport::send_frame(last_));
                repeat_at_ = now + repeat_every_;
            }
            Instant next = std::min({give_up_at_, repeat_at_, deadline});
            if (attempt_.first_answered && !answered_) next = std::min(next, now + kPathCheckInterval);
            auto received = UdpFrameTransport::recv_frame_for_handshake_drain(next);
            if (received ? !belongs_to_session(*received) : !transport::is_timeout(received.error()))
                return received;
        }
    }

    const ConnectionAttempt& attempt_;
    const protocol::CandidateNonce nonce_;
    const Limits limits_;
    Duration answer_time_;  ///< includes the round trip once it is known
    protocol::Frame last_;
    Instant sent_at_;
    Duration repeat_every_;
    Instant repeat_at_;
    Instant give_up_at_;
    std::optional<ConnectError> refusal_;
    std::optional<protocol::Frame> denial_;  ///< may be forged; returned if no other answer arrives
    bool answered_ = false;
    bool timed_out_ = false;
    bool host_auth_received_ = false;
    std::optional<protocol::Frame> early_finished_;  ///< arrived before the message that precedes it
};

}  // namespace

std::expected<std::shared_ptr<base::UdpSocket>, ConnectError> open_socket(const ConnectParams& params) {
    if (params.timeout <= Duration::zero()) {
        return fail(connect_error::Io{
            base::IoError::fixed(base::IoErrorKind::InvalidInput, "cannot set a 0 duration timeout")});
    }
    base::SocketAddress address = params.local_bind_address;
    const bool any = address == base::SocketAddress();
    if (any && params.direct_address && params.direct_address->ip.is_v6())
        address.ip = base::IpAddress::v6({});
    auto bound = base::UdpSocket::bind(address);
    if (!bound) return fail(connect_error::Io{bound.error()});
    auto socket = std::make_shared<base::UdpSocket>(*std::move(bound));
    const auto local = socket->local_address();
    transport::diagnostic_event("[01]", "udp_socket_bound",
                                {{"local_addr", local ? local->text() : "unknown"}});
    if (const auto set = socket->set_receive_buffer(kReceiveBuffer); !set) {
        fmt::print(stderr, "quillomar-client: unable to set UDP receive buffer to {} bytes: {}\n",
                   kReceiveBuffer, set.error().message());
    }
    return socket;
}

std::expected<transport::ControllerSessions, ConnectError> run_udp_handshake(
    ConnectionAttempt& connection_attempt, const base::SocketAddress& host, Duration first_answer) {
    const Instant start = base::monotonic_now();
    const Instant deadline = start + connection_attempt.params.timeout;
    Instant limit = start + std::min(first_answer, connection_attempt.params.timeout);
    const int tries = connection_attempt.params.password ? kTriesWithPassword : kTries;
    int rejections = 0;
    for (int number = 1;; ++number) {
        protocol::CandidateNonce nonce;
        crypto::fill_random(nonce);
        Attempt attempt(connection_attempt, host, nonce,
                        {tries, kHostResponseTime * (number + 1) / 2, start, limit, deadline});
        auto keys = transport::run_controller_handshake(attempt, connection_attempt.signer,
                                                        connection_attempt.handshake(nonce));
        if (keys) return keys;
        connection_attempt.password_sent |= attempt.password_sent();
        if (attempt.answered()) limit = std::min(deadline, start + 2 * first_answer);
        const Instant now = base::monotonic_now();
        const bool denied_early =
            std::holds_alternative<connect_error::HostAuthorizationDenied>(keys.error()) &&
            !attempt.auth_sent();
        const bool rejected = !attempt.timed_out() && (may_be_forged(keys.error()) || denied_early);
        if ((!attempt.timed_out() && !rejected) || attempt.password_sent() ||
            connection_attempt.other_path_answered_first())
            return keys;
        // A refusal can be caused by an earlier attempt that the host hasn't given up yet, and an invalid
        // message can be forged. So they only count if they have ended all attempts.
        if (attempt.refusal() || rejected) ++rejections;
        const bool time_is_up = now >= limit;
        if (rejections == number && (rejections == kRejections || time_is_up)) {
            if (rejected) return keys;
            connection_attempt.host_refused = true;
            return fail(*attempt.refusal());
        }
        if (time_is_up) return keys;
        std::this_thread::sleep_until(std::min(now + kAttemptInterval, limit));
    }
}

}  // namespace quillomar::client

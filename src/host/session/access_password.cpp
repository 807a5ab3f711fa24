#include "host/session/access_password.h"

#include <fmt/format.h>
#include <sodium.h>
#include <unistd.h>

#include <algorithm>

#include "base/clock.h"
#include "host/link/control_messages.h"
#include "host/passwords/one_time_codes.h"
#include "host/passwords/password_hash.h"
#include "host/service/state_files.h"
#include "protocol/handshake/auth_password.h"

namespace quillomar::host {
namespace {

using protocol::AuthPasswordResult;
using protocol::AuthPasswordSubmit;
using protocol::Frame;
using protocol::PayloadType;

/// Short, because the controller has the password ready, and other controllers without a trusted key can't
/// connect from its address in the meantime.
constexpr Duration kTimeout = 5s;
constexpr std::uint8_t kOneTimeCode = 1;
constexpr std::string_view kNotEncrypted = "authorization password was not encrypted";

struct Judgement {
    AuthOutcome outcome;
    bool committed = false;
};

bool is_accepted(const AuthOutcome& outcome) {
    return std::holds_alternative<auth_outcome::Accepted>(outcome);
}

/// Decrypts the frame. Returns an error if the controller didn't encrypt it for this session.
Outcome<std::string> open_frame(const PasswordExchange& exchange, ReceivedFrame& received) {
    Frame& frame = received.frame;
    if (received.source != exchange.link.peer)
        return fail(std::string("authorization password peer mismatch"));
    // A controller without a password sends messages of a running session, which have no marker.
    const bool is_marked =
        frame.session_marker == Frame::kMarkerV2 || frame.payload_type != PayloadType::AuthPassword;
    if (frame.connection_id != exchange.link.connection_id || !is_marked)
        return fail(std::string("authorization password frame binding mismatch"));
    if ((frame.flags & Frame::kFlagEncrypted) == 0) return fail(std::string(kNotEncrypted));
    auto opened = exchange.link.receive.decrypt_frame(frame);
    if (!opened) return fail("decrypt authorization password: " + base::debug(opened.error()));
    return {};
}

/// Skips late copies of handshake frames, and frames from unknown senders. Returns the last of their errors
/// only if no valid frame arrives in time.
std::expected<Frame, std::string> receive_sealed_frame(const PasswordExchange& exchange) {
    const Instant deadline = base::monotonic_now() + kTimeout;
    std::optional<std::string> fault;
    while (true) {
        auto received = exchange.link.listener.recv_frame(deadline);
        if (!received) {
            if (fault && is_poll_timeout(received.error())) return fail(*fault);
            return fail("recv authorization password: " + base::debug(received.error()));
        }
        auto opened = open_frame(exchange, *received);
        if (opened) return std::move(received->frame);
        fault = opened.error();
        const bool restarts =
            fault == kNotEncrypted && exchange.handshake_frame && exchange.handshake_frame(*received);
        if (restarts || base::monotonic_now() >= deadline) return fail(*fault);
    }
}

std::expected<AuthPasswordSubmit, std::string> receive_submission(const PasswordExchange& exchange) {
    TRY(Frame frame, receive_sealed_frame(exchange));
    if (frame.payload_type != PayloadType::AuthPassword) {
        // The controller has no password, and assumes that it has been admitted.
        send_goodbye(exchange.link, protocol::ControlCloseBody::kPasswordRequired);
        return fail("expected AuthPassword, got " + base::debug(frame.payload_type));
    }
    auto submission = protocol::parse_auth_password_submit(frame.payload);
    sodium_memzero(frame.payload.data(), frame.payload.size());
    if (!submission) return fail(fmt::format("parse authorization password: {}", submission.error()));
    return *std::move(submission);
}

/// Removes a code from the store only if its controller was admitted. Wrong codes don't count as failures: a
/// code has 128 random bits, so nobody can guess one, and a lockout would only keep valid codes out.
std::expected<Judgement, std::string> consume_one_time_code(const PasswordExchange& exchange,
                                                            const AuthPasswordSubmit& submission) {
    TRY(std::filesystem::path path, one_time_codes_path());
    // The file's lock times out, so wrong codes queue here instead.
    const std::unique_lock turn = exchange.throttle.await_turn();
    // Otherwise, wrong codes whose handshakes the daemon has ended would keep valid ones waiting.
    if (const auto& inbox = exchange.link.listener.inbox(); inbox && inbox->closed())
        return fail(std::string("the daemon has ended the handshake"));
    TRY(base::FileLock lock, lock_state_file(path));
    auto loaded = load_one_time_codes(path);
    if (!loaded) return fail(loaded.error().message());
    OneTimeCodes codes = *std::move(loaded);
    const std::size_t stored = codes.size();
    const bool is_code = submission.flags == kOneTimeCode;
    if (is_code) remove_expired(codes, base::unix_time_ms());
    if (!is_code || !take_matching(codes, submission.password)) {
        auto saved = codes.size() == stored ? Outcome<std::string>() : save_one_time_codes(path, codes);
        if (!saved) fmt::print(stderr, "一次性码状态落盘失败 (本次已拒绝, 不影响安全): {}\n", saved.error());
        return Judgement{auth_outcome::Denied{0}};
    }
    const Judgement judgement{auth_outcome::Accepted{}, exchange.commit_admission()};
    if (!judgement.committed) return judgement;
    const auto saved = save_one_time_codes(path, codes);
    // If the disk is full, deletes all codes, because otherwise this one could be used again.
    if (!saved && ::unlink(path.c_str()) != 0)
        return fail("一次性码消费后落盘失败, 拒绝授权防重放: " + saved.error());
    return judgement;
}

std::expected<Judgement, std::string> judge(const PasswordExchange& exchange, const EffectiveHostAuth& config,
                                            const AuthPasswordSubmit& submission) {
    if (config.mode == HostAuthMode::AccountTrust) return Judgement{auth_outcome::Denied{0}};
    if (config.mode == HostAuthMode::OneTime) return consume_one_time_code(exchange, submission);
    Judgement judgement{exchange.throttle.evaluate(exchange.link.peer.ip, base::monotonic_now(), [&] {
        return submission.flags != kOneTimeCode &&
               verify_phc_string(submission.password, config.password_phc.value_or(""));
    })};
    judgement.committed = is_accepted(judgement.outcome) && exchange.commit_admission();
    return judgement;
}

struct ResultOf {
    using Code = AuthPasswordResult::Code;
    AuthPasswordResult operator()(const auth_outcome::Accepted&) const { return {Code::Accepted}; }
    AuthPasswordResult operator()(const auth_outcome::Denied&) const { return {Code::Denied}; }
    AuthPasswordResult operator()(const auth_outcome::LockedOut& locked) const {
        return {Code::LockedOut, locked.remaining_ms};
    }
};

Outcome<std::string> send_result(SessionLink& link, const AuthPasswordResult& result) {
    Frame frame;
    frame.payload_type = PayloadType::AuthPassword;
    frame.payload = protocol::encode_auth_password_result(result);
    TRY_DO(link.send_frame(frame, "authorization result"));
    // If an acceptance gets lost, the session answers again. After a refusal, there is no session.
    if (result.code != AuthPasswordResult::Code::Accepted) link.resend_last_message(frame);
    return {};
}

}  // namespace

Outcome<std::string> handle_auth_password(const PasswordExchange& exchange, const EffectiveHostAuth& config) {
    TRY(AuthPasswordSubmit submission, receive_submission(exchange));
    const auto judgement = judge(exchange, config, submission);
    if (!judgement) {  // the controller would otherwise wait until it times out
        (void)send_result(exchange.link, {AuthPasswordResult::Code::Denied});
        return fail(judgement.error());
    }
    if (is_accepted(judgement->outcome) && !judgement->committed)
        return fail(std::string("password-channel admission superseded before commit"));

    const AuthPasswordResult result = std::visit(ResultOf{}, judgement->outcome);
    TRY_DO(send_result(exchange.link, result));
    if (exchange.audit) exchange.audit(judgement->outcome);
    switch (result.code) {
        case AuthPasswordResult::Code::Accepted: return {};
        case AuthPasswordResult::Code::Denied: return fail(std::string("authorization password denied"));
        case AuthPasswordResult::Code::LockedOut: break;
    }
    return fail(fmt::format("authorization password locked out for {}ms", result.retry_after_ms));
}

}  // namespace quillomar::host

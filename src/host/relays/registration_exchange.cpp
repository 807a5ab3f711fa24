#include "host/relays/registration_exchange.h"

namespace quillomar::host {
namespace {

constexpr Duration kAnswerTime = 3s;
constexpr Duration kMaxSilence = 20s;

}  // namespace

RegistrationExchange::Step RegistrationExchange::next(Instant now) {
    if (last_send_ && now - *last_send_ > kAnswerTime) {
        last_send_.reset();
        nonce_.reset();
        ++silent_rounds_;
        if (state_ == State::AwaitingCookie) state_ = State::Idle;
    }
    if (state_ == State::AwaitingCookie) return Step::Wait;
    return state_ == State::CookieKnown && cookie_ ? Step::Bound : Step::Probe;
}

void RegistrationExchange::sent(const protocol::RegistrationV5& registration, Instant now) {
    last_send_ = now;
    nonce_ = registration.nonce;
    sent_digest_ = registration.material_digest;
    if (!registration.cookie) state_ = State::AwaitingCookie;
}

bool RegistrationExchange::answered(const protocol::RegStatus& status) {
    nonce_.reset();
    last_send_.reset();
    silent_rounds_ = 0;
    if (state_ == State::Idle) return false;
    if (state_ == State::AwaitingCookie) cookie_.reset();
    state_ = State::CookieKnown;
    if (!status.cookie) return false;
    cookie_ = status.cookie;
    return true;
}

bool RegistrationExchange::resend_due(Instant now) const {
    const Duration timeout = silent_rounds_ < 3 ? kAnswerTime * (1 << silent_rounds_) : kMaxSilence;
    return last_send_ && now - *last_send_ > timeout;
}

}  // namespace quillomar::host

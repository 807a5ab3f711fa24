#include "host/relays/registration_exchange.h"

#include <gtest/gtest.h>

namespace quillomar::host {
namespace {

using protocol::RegStatusCode;
using Step = RegistrationExchange::Step;

protocol::RegistrationV5 registration(std::uint64_t nonce,
                                      std::optional<protocol::RegistrationCookie> cookie = {}) {
    protocol::RegistrationV5 sent;
    sent.nonce = nonce;
    sent.cookie = cookie;
    return sent;
}
protocol::RegStatus status(RegStatusCode code, std::optional<protocol::RegistrationCookie> cookie = {}) {
    protocol::RegStatus said;
    said.status = code;
    said.cookie = cookie;
    return said;
}

TEST(RegistrationExchange, ReturnsTheCookieOfTheRelay) {
    RegistrationExchange exchange;
    const Instant start = Instant() + 1h;
    EXPECT_EQ(exchange.next(start), Step::Probe);
    exchange.sent(registration(7), start);
    EXPECT_EQ(exchange.next(start + 3s), Step::Wait);
    EXPECT_TRUE(exchange.awaits(7));

    const protocol::RegistrationCookie cookie{1, 2};
    EXPECT_TRUE(exchange.answered(status(RegStatusCode::CookieRequired, cookie)));
    EXPECT_FALSE(exchange.awaits(7)) << "a reply is accepted once";
    EXPECT_EQ(exchange.next(start + 20s), Step::Bound);
    EXPECT_EQ(exchange.cookie(), cookie);
    exchange.sent(registration(8, cookie), start + 20s);
    EXPECT_FALSE(exchange.answered(status(RegStatusCode::RendezvousOk)));
    EXPECT_EQ(exchange.next(start + 40s), Step::Bound);
}

TEST(RegistrationExchange, RetriesSilentRelaysLessAndLessOften) {
    RegistrationExchange exchange;
    Instant now = Instant() + 1h;
    std::uint32_t silent = 0;
    for (const Duration timeout : {3s, 6s, 12s, 20s, 20s}) {
        EXPECT_EQ(exchange.next(now), Step::Probe);
        EXPECT_EQ(exchange.silent_rounds(), silent++);
        exchange.sent(registration(1), now);
        EXPECT_FALSE(exchange.resend_due(now + timeout));
        now += timeout + 1ms;
        EXPECT_TRUE(exchange.resend_due(now));
    }
    exchange.answered(status(RegStatusCode::CookieRequired, protocol::RegistrationCookie{}));
    EXPECT_EQ(exchange.silent_rounds(), 0u);
}

}  // namespace
}  // namespace quillomar::host

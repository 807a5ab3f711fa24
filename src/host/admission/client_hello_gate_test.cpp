/*
 * Plays the sender's side of the cookie exchange against a real gate, at times given as offsets
 * from a fixed start. hello() builds a frame, check() reduces the verdict to a string and keeps
 * the last retry in answer, and with_cookie() combines them into a hello that is ready to be
 * admitted. The expected numbers follow from the gate's constants, so changing a lifetime or a
 * budget there means changing them here.
 */
#include "host/admission/client_hello_gate.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace quillomar::host {
namespace {

using protocol::CandidateNonce;

constexpr std::uint64_t kConnection = 0x1234;

class ClientHelloGateTest : public ::testing::Test {
 protected:
    static protocol::Frame hello(const CandidateNonce& nonce, ByteView cookie = {}) {
        protocol::Frame frame;
        frame.connection_id = kConnection;
        frame.payload_type = protocol::PayloadType::HsClientHello;
        frame.payload = protocol::build_client_hello_v3(nonce, {}, cookie, {}).value();
        return frame;
    }

    /// Returns "admit", "retry" or the reason for the refusal.
    std::string check(const protocol::Frame& frame, const std::string& source, Duration after = 0s) {
        auto verdict = gate.check(frame, base::SocketAddress::parse(source).value(), start + after);
        if (auto* refusal = std::get_if<ClientHelloGate::Refuse>(&verdict))
            return std::string(refusal->reason);
        if (auto* retry = std::get_if<ClientHelloGate::Retry>(&verdict)) {
            // Overwrites the previous answer, so a test that needs an earlier cookie must keep its
            // own copy or the frame.
            answer = protocol::parse_hello_retry_cookie(retry->payload).value();
            return "retry";
        }
        return "admit";
    }
    /// Sends a hello without a cookie, and returns the same hello with the cookie that the gate has issued
    /// for it.
    protocol::Frame with_cookie(const CandidateNonce& nonce, const std::string& source = "192.0.2.1:7000",
                                Duration after = 0s) {
        EXPECT_EQ(check(hello(nonce), source, after), "retry");
        EXPECT_EQ(answer.candidate_nonce, nonce);
        return hello(nonce, answer.cookie);
    }

    Instant start = Instant() + 1h;
    ClientHelloGate gate{start, 59'000};  // one second before the next minute starts
    protocol::HelloRetryCookie answer;
};

TEST_F(ClientHelloGateTest, AdmitsControllersThatReturnTheCookie) {
    for (std::string source : {"192.0.2.1:7000", "[2001:db8::1]:7000"}) {
        protocol::Frame frame = with_cookie({1}, source);
        // The same frame can be admitted repeatedly in these tests, because check() doesn't mark
        // the nonce as used.
        EXPECT_EQ(check(frame, source), "admit");

        protocol::Frame elsewhere = frame;
        elsewhere.connection_id ^= 1;
        EXPECT_EQ(check(elsewhere, source), "source-address cookie invalid");
        // The cookie is genuine but was issued for nonce 1, so it must not work for nonce 2.
        EXPECT_EQ(check(hello({2}, answer.cookie), source), "source-address cookie invalid");
        Bytes forged = answer.cookie;
        forged.back() ^= 1;
        EXPECT_EQ(check(hello({1}, forged), source), "source-address cookie invalid");
    }
    protocol::Frame frame = with_cookie({1});
    EXPECT_EQ(check(frame, "192.0.2.1:7001"), "admit") << "the port may change in transit";
    EXPECT_EQ(check(frame, "192.0.2.2:7000"), "source-address cookie invalid");
    frame.payload.pop_back();
    EXPECT_EQ(check(frame, "192.0.2.1:7000"), "ClientHello unparseable");
}

TEST_F(ClientHelloGateTest, CookieExpiresAfterTheNextMinute) {
    const std::string source = "192.0.2.1:7000";
    protocol::Frame frame = with_cookie({1}, source);
    // The cookie dates from minute 0. 59'000 + 60'999 = 119'999 ms is still minute 1, while 61
    // seconds give 120'000 ms, which is minute 2.
    EXPECT_EQ(check(frame, source, 60'999ms), "admit");
    EXPECT_EQ(check(frame, source, 61s), "source-address cookie invalid");

    protocol::Frame before_new_key = with_cookie({2}, source, 599s);
    // The key is replaced at this call, 601 seconds after the start, so the cookie has to verify
    // under the previous key. It was issued in minute 10 and is now in minute 11, so its age alone
    // doesn't rule it out.
    EXPECT_EQ(check(before_new_key, source, 601s), "admit");
    protocol::Frame with_new_key = with_cookie({3}, source, 601s);
    EXPECT_EQ(check(with_new_key, source, 602s), "admit");
}

TEST_F(ClientHelloGateTest, NonceIsValidForOneSession) {
    const std::string source = "192.0.2.1:7000";
    EXPECT_TRUE(gate.record_hello_nonce({1}, start));
    EXPECT_FALSE(gate.record_hello_nonce({1}, start + 124s));
    // The used nonce still gets a cookie, since the replay check applies to hellos that return
    // one.
    EXPECT_EQ(check(with_cookie({1}, source), source), "replayed ClientHello (nonce already used)");
    EXPECT_EQ(check(with_cookie({2}, source), source), "admit");
    EXPECT_TRUE(gate.record_hello_nonce({1}, start + 125s));
}

TEST_F(ClientHelloGateTest, FloodIsCheapToReject) {
    const std::string source = "192.0.2.1:7000";
    // Once more than half of the budget per second is used up, each network gets only 8 more.
    const protocol::Frame frame = with_cookie({1});
    // 128 + 1 + 8 = 137 admissions: the first 129 pass without a look at the network, and the last
    // 8 are this network's allowance.
    for (int i = 0; i < 256 / 2 + 1 + 8; ++i) ASSERT_EQ(check(frame, source), "admit");
    EXPECT_EQ(check(frame, source), "verified ClientHello budget for this source prefix exhausted");
    int admitted = 256 / 2 + 1 + 8;
    // The remaining 256 - 137 = 119 tokens go to 119 networks, one each, until the whole budget is
    // empty and the reason changes.
    for (int network = 3;; ++network) {
        const std::string other = fmt::format("192.0.{}.1:7000", network);
        const std::string verdict = check(with_cookie({2}, other), other);
        if (verdict != "admit") {
            EXPECT_EQ(verdict, "verified ClientHello budget exhausted");
            break;
        }
        ++admitted;
    }
    EXPECT_EQ(admitted, 256);
    EXPECT_EQ(check(frame, source, 1s), "admit");

    int given = 0;
    while (check(hello({2}), source, 2s) == "retry") ++given;
    // 2048 + 1 + 8 = 2057 retries, by the same rule as for the verified budget.
    EXPECT_EQ(given, 4096 / 2 + 1 + 8);
    // Another address in the same /24 shares the used-up allowance, and so does an IPv4 address
    // written as IPv6. The neighbouring /24 has its own.
    EXPECT_EQ(check(hello({2}), "192.0.2.250:1", 2s), "retry cookie budget for this source prefix exhausted");
    EXPECT_EQ(check(hello({2}), "[::ffff:192.0.2.3]:1", 2s),
              "retry cookie budget for this source prefix exhausted");
    EXPECT_EQ(check(hello({2}), "192.0.3.1:1", 2s), "retry");
    EXPECT_EQ(check(hello({2}), source, 3s), "retry");
}

TEST(ClientHelloReplayCache, DropsExpiredEntries) {
    ClientHelloReplayCache cache;
    const Instant start = Instant() + 1h;
    for (std::uint8_t i = 0; i < 100; ++i) EXPECT_TRUE(cache.insert({i}, start));
    EXPECT_FALSE(cache.insert({1}, start + 124s));
    // All 100 entries are exactly 125 seconds old here, so this insertion sweeps them out and
    // leaves just the new one.
    EXPECT_TRUE(cache.insert({1}, start + 125s));
    EXPECT_EQ(cache.size(), 1u);
}

}  // namespace
}  // namespace quillomar::host

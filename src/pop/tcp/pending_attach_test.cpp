#include "pop/tcp/pending_attach.h"

#include <gtest/gtest.h>

#include "base/testing/loopback.h"

namespace quillomar::pop {
namespace {

using Refusal = PendingAttach::Refusal;

/// Identifies candidates by their nonces.
class PendingAttachTest : public ::testing::Test {
 protected:
    ClientCandidate candidate(std::uint64_t nonce, std::uint8_t source, std::uint8_t controller = 0) const {
        ClientCandidate candidate{AttachedLeg{base::TcpStream::connect(relay_).value(), {}, {}}, {}};
        candidate.source = base::IpAddress::v4(10, 0, 0, source);
        candidate.attach_nonce = nonce;
        if (controller != 0) candidate.controller = AuthorizedController{{controller}, {}};
        return candidate;
    }
    /// Returns the candidate that was removed, or 0.
    std::uint64_t add(std::uint64_t nonce, std::uint8_t source, std::uint8_t controller = 0) {
        const auto evicted = pending_.enqueue_client_candidate(candidate(nonce, source, controller));
        EXPECT_TRUE(evicted);
        return evicted && *evicted ? (*evicted)->attach_nonce : 0;
    }
    std::optional<Refusal> refusal(std::uint8_t source, std::uint8_t controller = 0) {
        const auto evicted = pending_.enqueue_client_candidate(candidate(99, source, controller));
        return evicted ? std::nullopt : std::optional(evicted.error());
    }
    std::vector<std::uint64_t> order() {
        pending_.host.emplace(HostLeg{AttachedLeg{base::TcpStream::connect(relay_).value(), {}, {}}});
        std::vector<std::uint64_t> nonces;
        for (const auto& candidate : pending_.take_pending_pair(1).candidates)
            nonces.push_back(candidate.attach_nonce);
        return nonces;
    }

    const base::TcpListener listener_ = base::TcpListener::bind(testing::kLoopback).value();
    const base::SocketAddress relay_ = listener_.local_address().value();
    PendingAttach pending_;
};

TEST_F(PendingAttachTest, AuthenticatedControllersComeFirst) {
    add(1, 1);
    add(2, 2, 7);
    add(3, 3);
    add(4, 4, 8);
    add(5, 5, 8);  // further attempts of the same controller have no precedence
    EXPECT_EQ(order(), (std::vector<std::uint64_t>{2, 4, 1, 3, 5}));
}

TEST_F(PendingAttachTest, FullQueueEvictsAddressesWithMoreConnections) {
    for (std::uint8_t i = 0; i < 8; ++i) add(i + 1u, i / 2);
    EXPECT_EQ(refusal(0), Refusal::PerSource);
    EXPECT_EQ(add(9, 9), 1u) << "evicts the oldest connection of an address with two";
    EXPECT_EQ(add(10, 10, 7), 2u) << "evicts the oldest connection";
    EXPECT_EQ(order(), (std::vector<std::uint64_t>{10, 3, 4, 5, 6, 7, 8, 9}));
}

TEST_F(PendingAttachTest, FullQueueOfEqualsRejectsNewConnections) {
    for (std::uint8_t i = 0; i < 4; ++i) add(i + 1u, i, static_cast<std::uint8_t>(i + 1));
    for (std::uint8_t i = 4; i < 8; ++i) add(i + 1u, i);
    EXPECT_EQ(refusal(9), Refusal::QueueFull);
    EXPECT_EQ(refusal(9, 9), Refusal::QueueFull) << "only four authenticated controllers have precedence";
}

TEST_F(PendingAttachTest, ExpiresAfterAMinute) {
    const Instant now = base::monotonic_now();
    add(1, 1);
    add(2, 2);
    pending_.candidates[0].arrived = now - 60s;
    pending_.candidates[1].arrived = now - 59s;
    std::vector<AttachedLeg> expired;
    pending_.expire(now, expired);
    ASSERT_EQ(expired.size(), 1u);
    EXPECT_EQ(expired[0].attach_nonce, 1u);
    EXPECT_EQ(order(), (std::vector<std::uint64_t>{2}));
}

}  // namespace
}  // namespace quillomar::pop

#include <gmock/gmock.h>

#include "pop/federation/home_status_ledger.h"
#include "pop/federation/home_status_producer.h"
#include "transport/testing/keys.h"

namespace quillomar::pop {
namespace {

using ::testing::ElementsAre;

class HomeStatusTest : public ::testing::Test {
 protected:
    static constexpr std::uint64_t kNow = 1'000'000;  // seconds

    static crypto::Ed25519PublicKey public_key(const crypto::Secret32& secret) {
        return crypto::default_suite().ed25519_public_from_secret(secret);
    }
    protocol::HomeStatusRecord record(std::uint64_t epoch, std::uint64_t seq, bool federated) const {
        protocol::HomeStatusRecord made{"host", "HK", 7, 3, epoch, seq, kNow, 300, federated, federated, {}};
        sign(made);
        return made;
    }
    void sign(protocol::HomeStatusRecord& made) const {
        made.signature = crypto::default_suite().ed25519_sign(secret, home_status_preimage(made));
    }
    std::string accept(const protocol::HomeStatusRecord& offered, const std::string& peer = "HK") {
        const auto accepted = ledger.accept(offered, peer, now, kNow);
        return accepted ? (*accepted ? "changed" : "accepted") : base::debug(accepted.error());
    }
    bool vetoed(std::uint64_t generation) const {
        return ledger.vetoes_federation("HK", "host", generation, now);
    }

    const crypto::Secret32 secret = testing::seed(3);
    HomeStatusLedger ledger{{{"HK", public_key(secret)}}, 2};
    HomeStatusProducer producer{"HK", secret, 5};
    Instant now = Instant() + 1h;
};

TEST_F(HomeStatusTest, OnlyWithdrawingThisRegistrationVetoesIt) {
    EXPECT_FALSE(vetoed(3));
    EXPECT_EQ(accept(record(1, 1, true)), "changed");
    EXPECT_FALSE(vetoed(3));
    EXPECT_EQ(accept(record(1, 2, false)), "changed");
    EXPECT_TRUE(vetoed(3));
    EXPECT_FALSE(vetoed(4));
    EXPECT_EQ(accept(record(2, 1, false)), "accepted");  // after a restart
    now += 300s;
    EXPECT_FALSE(vetoed(3));
}

TEST_F(HomeStatusTest, RejectsForgedReplayedOrOutdatedStatuses) {
    EXPECT_EQ(accept(record(2, 5, true)), "changed");
    EXPECT_EQ(accept(record(2, 5, true)), "NotNewer { high_water: (2, 5), offered: (2, 5) }");
    EXPECT_EQ(accept(record(1, 9, true)), "NotNewer { high_water: (2, 5), offered: (1, 9) }");
    EXPECT_EQ(accept(record(3, 1, true), "CN"),
              R"(AuthorityMismatch { asserted: "HK", delivered_by: "CN" })");

    const auto changed = [&](auto change, bool signed_again = true) {
        protocol::HomeStatusRecord made = record(3, 1, true);
        change(made);
        if (signed_again) sign(made);
        return accept(made, made.region);
    };
    EXPECT_EQ(changed([](auto& made) { made.region = "CN"; }), R"(UnknownHome("CN"))");
    EXPECT_EQ(changed([](auto& made) { made.federated = false; }, false), "BadSignature");
    EXPECT_EQ(changed([](auto& made) { made.ttl = 301; }), "BadTtl(301)");
    EXPECT_EQ(changed([](auto& made) { made.issued_at += 61; }), "FutureSkew");
    EXPECT_EQ(changed([](auto& made) { made.issued_at -= 360; }), "AlreadyExpired");
    EXPECT_EQ(changed([](auto& made) { made.issued_at += 60; }), "accepted");
}

TEST_F(HomeStatusTest, FullLedgerDropsOnlyExpiredEntries) {
    const auto of_host = [&](const char* host, bool federated) {
        protocol::HomeStatusRecord made = record(1, 1, federated);
        made.host_id = host;
        sign(made);
        return accept(made);
    };
    EXPECT_EQ(of_host("a", true), "changed");
    EXPECT_EQ(of_host("b", false), "accepted");
    EXPECT_EQ(of_host("c", true), "CapacityFull");
    now += 419s;
    EXPECT_EQ(of_host("c", true), "CapacityFull");
    now += 1s;
    EXPECT_EQ(of_host("c", true), "changed");
    EXPECT_EQ(of_host("d", true), "changed");
    EXPECT_EQ(of_host("e", true), "CapacityFull");
}

TEST_F(HomeStatusTest, EachTunnelReceivesAllHostsAndTheirChanges) {
    const auto read_updates = [&](HomeStatusProducer::Reader& reader) {
        std::vector<std::string> received;
        while (auto told = producer.next(reader, now, kNow)) {
            received.push_back(told->host_id + (told->federated ? "" : " left"));
            ledger.accept(*told, "HK", now, kNow);
        }
        return received;
    };
    HomeStatusProducer::Reader first(now);
    producer.update("a", 1, 3);
    producer.update("b", 2, 3);
    EXPECT_THAT(read_updates(first), ElementsAre("a", "b"));
    producer.withdraw("a", 1, 3, now);
    EXPECT_THAT(read_updates(first), ElementsAre("a left"));
    EXPECT_TRUE(ledger.vetoes_federation("HK", "a", 3, now));

    HomeStatusProducer::Reader second(now);
    EXPECT_THAT(read_updates(second), ElementsAre("b", "a left"));
    now += 150s;
    EXPECT_THAT(read_updates(first), ElementsAre("b", "a left"));
    now += 150s;
    EXPECT_THAT(read_updates(first), ElementsAre("b"));
}

}  // namespace
}  // namespace quillomar::pop

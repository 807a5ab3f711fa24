#include "pop/federation/fed_registry.h"

#include <gtest/gtest.h>

#include "crypto/identifiers.h"
#include "transport/testing/keys.h"

namespace quillomar::pop {
namespace {

class FedRegistryTest : public ::testing::Test {
 protected:
    static constexpr const char* kRelay = "8.8.8.8:21230";

    protocol::PeerRecord record(std::uint64_t generation, const char* relay = kRelay) const {
        protocol::PeerRecord made{protocol::peer_id_of(connection_id),
                                  host.public_key,
                                  "HK",
                                  base::SocketAddress::parse(relay).value(),
                                  std::nullopt,
                                  generation,
                                  {}};
        return signed_by(host, made);
    }
    static protocol::PeerRecord signed_by(const transport::DeviceIdentity& owner, protocol::PeerRecord made) {
        made.owner_signature =
            crypto::default_suite().ed25519_sign(owner.secret_key, bytes_of(pop_peer_record_v2(made)));
        return made;
    }
    std::string apply(const protocol::PeerRecord& made) {
        const auto applied = registry.apply(made, now);
        return applied ? (*applied ? "accepted" : "stale") : base::debug(applied.error());
    }

    const transport::DeviceIdentity host = testing::identity_of(testing::seed(1));
    const std::uint64_t connection_id = crypto::derive_connection_id(host.device_id).value();
    FedRegistry registry{{"SG", "HK"}};
    Instant now;
};

TEST_F(FedRegistryTest, UsesTheNewestRecordOfAHost) {
    EXPECT_EQ(apply(record(2)), "accepted");
    EXPECT_EQ(apply(record(2)), "accepted");
    EXPECT_EQ(apply(record(1)), "stale");
    EXPECT_EQ(apply(record(2, "1.1.1.1:21230")), "stale");  // the address that sorts first
    EXPECT_EQ(apply(record(2, "9.9.9.9:21230")), "accepted");
    EXPECT_EQ(registry.get(connection_id)->relay_addr.text(), "9.9.9.9:21230");

    now += 180s;
    registry.prune_expired(now);
    EXPECT_NE(registry.get(connection_id), nullptr);
    EXPECT_EQ(apply(record(2, "9.9.9.9:21230")), "accepted");
    now += 180s;
    registry.prune_expired(now);
    EXPECT_NE(registry.get(connection_id), nullptr);
    registry.prune_expired(now + 1ns);
    EXPECT_EQ(registry.get(connection_id), nullptr);
}

TEST_F(FedRegistryTest, OnlyTheHostCanSignItsLocation) {
    protocol::PeerRecord changed = record(1);
    changed.generation = 9;
    EXPECT_EQ(apply(changed), "BadOwnershipSignature");

    // Another device signs for the host's id with its own key.
    const transport::DeviceIdentity thief = testing::identity_of(testing::seed(2));
    changed.host_public_key = thief.public_key;
    EXPECT_EQ(apply(signed_by(thief, changed)), "OwnerKeyMismatch");

    changed = record(1);
    changed.pop_region = "CN";
    EXPECT_EQ(apply(signed_by(host, changed)), R"(UnknownPopRegion("CN"))");
    EXPECT_EQ(apply(record(1, "100.64.1.1:21230")), "NonPublicRelay(100.64.1.1)");
    EXPECT_EQ(registry.get(connection_id), nullptr);
}

}  // namespace
}  // namespace quillomar::pop

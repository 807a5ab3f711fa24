#include "host/relays/admission_material_table.h"

#include <gtest/gtest.h>

namespace quillomar::host {
namespace {

TEST(AdmissionMaterialTable, SendsEachRelayOnlyMissingMaterial) {
    using Acknowledged = AdmissionMaterialTable::Acknowledged;
    const auto material = [](std::uint8_t number, std::uint64_t expires_at_ms) {
        AdmissionDocuments documents({{number}, {}, {}, {}, {}});
        documents.expires_at_ms = expires_at_ms;
        return std::make_shared<const AdmissionDocuments>(std::move(documents));
    };
    AdmissionMaterialTable table;
    const Instant now = Instant() + 1h;
    EXPECT_EQ(table.material_to_push("SG", now, 0), nullptr);
    const auto first = material(1, 100'000);
    table.set(first);
    EXPECT_EQ(table.material_to_push("SG", now, 0), nullptr) << "the relay doesn't know the host yet";
    for (const char* region : {"SG", "HK"}) table.registered(region);
    EXPECT_EQ(table.material_to_push("SG", now, 85'000), nullptr) << "the material expires in 15 seconds";
    EXPECT_EQ(table.begin_push("SG", now, 0), first);
    EXPECT_EQ(table.material_to_push("SG", now + 9s, 0), nullptr);
    EXPECT_EQ(table.material_to_push("SG", now + 10s, 0), first);
    table.on_connection_rejected("SG", now);
    table.registered("SG");
    EXPECT_EQ(table.material_to_push("SG", now, 0), first) << "a restarted relay has lost it";
    EXPECT_EQ(table.material_to_push("HK", now, 0), first);
    table.on_connection_rejected("HK", now);
    EXPECT_EQ(table.material_to_push("HK", now, 0), nullptr);

    const auto ack = [&](const auto& documents, bool cached) {
        return table.acknowledge("SG", {documents->digest, cached}, now + 20s);
    };
    EXPECT_EQ(ack(first, false), Acknowledged::Refused);
    EXPECT_EQ(ack(first, false), Acknowledged::RefusedAgain);
    EXPECT_EQ(table.material_to_push("SG", now + 34s, 0), nullptr);
    EXPECT_EQ(table.material_to_push("SG", now + 35s, 0), first);
    EXPECT_FALSE(table.is_next_push_routine("SG", now + 20s));
    EXPECT_EQ(ack(first, true), Acknowledged::New);
    EXPECT_TRUE(table.is_next_push_routine("SG", now + 40s));
    EXPECT_FALSE(table.is_next_push_routine("SG", now + 80s)) << "the relay should have new material by now";
    EXPECT_EQ(ack(first, true), Acknowledged::Again);
    EXPECT_TRUE(table.take_reregistration("SG"));
    EXPECT_FALSE(table.take_reregistration("SG"));
    EXPECT_EQ(table.acknowledged_digest("SG", 0), first->digest);
    EXPECT_EQ(table.acknowledged_digest("SG", 85'000), crypto::Hash());
    EXPECT_EQ(table.acknowledged_digest("HK", 0), crypto::Hash());
    EXPECT_EQ(table.choose_push("SG", first, 0), nullptr);

    const auto second = material(2, 200'000);
    table.set(second);
    EXPECT_EQ(table.choose_push("SG", first, 0), second);
    EXPECT_EQ(ack(first, true), Acknowledged::Unknown);
    EXPECT_EQ(table.acknowledged_digest("SG", 0), crypto::Hash());
    table.set(first);
    table.forget_acknowledged("SG", second->digest);
    EXPECT_EQ(table.material_to_push("SG", now + 40s, 0), nullptr);
    table.forget_acknowledged("SG", first->digest);
    EXPECT_FALSE(table.is_next_push_routine("SG", now + 40s)) << "the relay has lost the material";
    EXPECT_EQ(table.material_to_push("SG", now + 40s, 0), first);
}

TEST(AdmissionMaterialTable, RegistersAgainOncePer20SecondsWhileTheRelayRejectsTheHost) {
    AdmissionMaterialTable table;
    table.set(std::make_shared<const AdmissionDocuments>(protocol::AdmissionMaterial()));
    const auto registers_again = [&](Duration rejected_at) {
        table.on_connection_rejected("SG", Instant(1h) + rejected_at);
        return table.take_reregistration("SG");
    };
    EXPECT_TRUE(registers_again(0s));
    EXPECT_FALSE(registers_again(19s));
    EXPECT_TRUE(registers_again(20s));
    table.on_connection_accepted("SG");
    EXPECT_TRUE(registers_again(25s)) << "the relay was restarted";
}

}  // namespace
}  // namespace quillomar::host

#include <bit>

#include "protocol/relay/federated_reply.h"
#include "protocol/relay/punch_instruction.h"
#include "protocol/relay/relay_cookies.h"
#include "protocol/relay/rendezvous_reply.h"
#include "protocol/relay/rendezvous_request.h"
#include "protocol/testing/relay_vectors.h"

namespace quillomar::protocol {
namespace {

using testing::Json;
using testing::vector_bytes;

std::optional<RendezvousV2Binding> binding_of(const Json& fields) {
    if (!fields.contains("client_request_nonce")) return std::nullopt;
    return RendezvousV2Binding{
        testing::fixed(fields, "client_request_nonce"),
        crypto::decode_host_id_digest16(fields.at("host_id").get<std::string>()).value()};
}

RelayOffer offer_of(const Json& fields) {
    RelayOffer offer;
    offer.addr = testing::address(fields, "addr");
    offer.region = fields.at("region");
    offer.host_addr = testing::address(fields, "host_addr");
    offer.client_addr = testing::address(fields, "client_addr");
    offer.lan_addr = testing::optional_address(fields, "lan_addr");
    offer.force_relay = fields.at("force_relay");
    offer.relay_tcp_addr = testing::optional_address(fields, "relay_tcp_addr");
    offer.tcp_relay = offer.udp_relay = offer.udp_punch = offer.relay_tcp_addr.has_value();
    return offer;
}

FederatedReply federated_reply_of(const Json& fields) {
    return {fields.at("connection_id"),
            testing::fixed(fields, "candidate_nonce"),
            fields.at("home_region"),
            testing::address(fields, "home_tcp_addr"),
            testing::address(fields, "entry_tcp_addr"),
            testing::fixed(fields, "home_challenge_nonce"),
            true};
}

std::expected<void, std::string> verify_relay(ByteView datagram, const RendezvousExpectation& expected) {
    TRY(ParsedRendezvousReply reply, parse_rendezvous_reply_parts(datagram));
    return verify_rendezvous_reply(reply, expected);
}

TEST(Rendezvous, MatchesTheTestVectors) {
    for (const Json& vector : testing::load_vectors("vectors/relay_rendezvous.json")) {
        std::string name = vector.at("name");
        SCOPED_TRACE(name);
        Bytes bytes = vector_bytes(vector.at("bytes"));
        std::string text(text_of(bytes));
        const Json& fields = vector.at("fields");
        auto binding = binding_of(fields);
        if (vector.contains("error")) {
            crypto::Ed25519PublicKey key = testing::fixed(fields, "pop_public_key");
            std::uint64_t now_us = fields.at("now_us");
            if (name.starts_with("ZQ-RV1 RELAY")) {
                testing::expect_refused(vector, verify_relay(bytes, {key, now_us, binding, false}));
            } else {
                testing::expect_refused(vector, parse_fed_reply(bytes, {key, now_us, binding}));
            }
            continue;
        }
        if (name.starts_with("ZQ-RV1 REQUEST")) {
            RendezvousRequest request;
            request.host_id = fields.at("host_id");
            request.client_id = fields.at("client_id");
            request.nat = ClientNatType::Cone;
            request.udp_port = fields.at("udp_port");
            request.source_cookie = fields.at("source_cookie");
            request.request_nonce = Nonce32(testing::fixed(fields, "request_nonce"));
            EXPECT_EQ(encode_rv1_request(request), text);
            request.rv = 2;
            request.client_id.clear();
            request.udp_port = 0;
            EXPECT_EQ(parse_rv1_request(bytes), request);
            continue;
        }
        crypto::Secret32 key = testing::secret(fields, "pop_secret_key");
        std::uint64_t now_us = fields.value("timestamp_us", std::uint64_t{0});
        SignedLineCheck check{testing::public_key(fields, "pop_secret_key"), now_us, binding};
        if (name.starts_with("Source cookie")) {
            EXPECT_EQ(source_cookie(key, testing::address(fields, "source"),
                                    fields.at("host_id").get<std::string>()),
                      text);
        } else if (name == "ZQ-RV1 RELAY: the signed bytes of the one before") {
            RelayOffer offer = offer_of(fields);
            ReplyStamp stamp{now_us ^ std::uint64_t{offer.client_addr->port} << 11, now_us};
            EXPECT_EQ(pop_rendezvous_reply_preimage(offer, binding, stamp), bytes);
        } else if (name.starts_with("ZQ-RV1 RELAY")) {
            std::optional<std::string> cookie;
            if (fields.contains("source_cookie")) cookie = fields.at("source_cookie");
            EXPECT_EQ(build_rv1_relay_reply(offer_of(fields), key, now_us, cookie, binding), text);
            EXPECT_EQ(parse_rendezvous_reply_parts(bytes).value().offer, offer_of(fields));
            EXPECT_EQ(verify_relay(bytes, {check.pop_key, now_us, binding, false}),
                      (std::expected<void, std::string>()));
        } else if (name.starts_with("ZQ-RV1 FEDERATED")) {
            FederatedHint hint{fields.at("connection_id"), true, fields.at("region")};
            EXPECT_EQ(build_federated_hint(hint, key, now_us, binding), text);
            EXPECT_EQ(parse_federated_hint(bytes, check), hint);
        } else if (name.starts_with("ZQ-RV1 FED-COOKIE")) {
            FedCookieReply reply{fields.at("connection_id"), testing::fixed(fields, "cookie")};
            EXPECT_EQ(build_fed_cookie_reply(reply, key, now_us, binding), text);
            EXPECT_EQ(parse_fed_cookie_reply(bytes, check), reply);
        } else if (name == "ZQ-RV1 FED-REPLY: the signed bytes of the one before") {
            FederatedReply reply = federated_reply_of(fields);
            ReplyStamp stamp{now_us ^ std::rotl(reply.connection_id, 37), now_us};
            EXPECT_EQ(pop_fed_reply_preimage(reply, binding, stamp), bytes);
        } else if (name.starts_with("ZQ-RV1 FED-REPLY")) {
            EXPECT_EQ(build_fed_reply(federated_reply_of(fields), key, now_us, binding), text);
            EXPECT_EQ(parse_fed_reply(bytes, check), federated_reply_of(fields));
        } else if (name == "ZQ-PUNCH1") {
            PunchInstruction punch;
            punch.connection_id = fields.at("connection_id");
            punch.client_addr = testing::address(fields, "client_addr");
            punch.region = fields.at("region");
            punch.timestamp_us = now_us;
            punch.nonce = now_us ^ std::rotl(punch.connection_id, 23);
            punch.signature = testing::sign(fields, "pop_secret_key", punch_signed_preimage_v1(punch));
            EXPECT_EQ(encode_punch_instruction(punch), text);
            EXPECT_EQ(parse_punch_instruction(bytes), punch);
        } else {
            ADD_FAILURE() << "no message with this name";
        }
    }
}

TEST(Rendezvous, OnlyVersion2RequestsAreParsedStrictly) {
    auto read = [](std::string_view tokens) {
        return parse_rv1_request(bytes_of("ZQ-RV1 REQUEST " + std::string(tokens) + "\n"));
    };
    EXPECT_EQ(read("host_id=a  host_id=b").value().host_id, "b");
    EXPECT_FALSE(read("host_id=a host_id=b rv=2"));
    EXPECT_FALSE(read("host_id=a rv=2 rv=2"));
    EXPECT_FALSE(read("host_id=a rv=x rv=2"));
    EXPECT_TRUE(read("host_id=a rv=2 client_id=1 client_id=2"));
    EXPECT_EQ(read("host_id=a host_id=b rv=2 rv=x").value().rv, std::nullopt);
    EXPECT_EQ(read("host_id=a nat_type=asym").value().nat, ClientNatType::Cone);
    EXPECT_EQ(read("host_id=a nat_type=Cone").value().nat, ClientNatType::Unknown);
    EXPECT_EQ(read("host_id=a rv=2 request_nonce=" + std::string(63, 'a')).value().request_nonce,
              std::nullopt);
    EXPECT_FALSE(read("client_id=a"));
    EXPECT_FALSE(parse_rv1_request(bytes_of("ZQ-RV1 RELAY host_id=a")));
}

class SignedReplies : public ::testing::Test {
 protected:
    static constexpr std::uint64_t kNow = 1'700'000'000'000'000;
    static constexpr std::uint64_t kWindow = 300'000'000;

    crypto::Secret32 key_;
    RendezvousV2Binding binding_{{1}, {2}};
    SignedLineCheck check_{crypto::default_suite().ed25519_public_from_secret(key_), kNow, binding_};
};

TEST_F(SignedReplies, RelayRepliesAreValidForFiveMinutesAndOneRequest) {
    std::string text = build_rv1_relay_reply({}, key_, kNow, std::nullopt, binding_);
    auto error_of = [&](const std::string& reply, RendezvousExpectation expected) {
        auto result = verify_relay(bytes_of(reply), expected);
        return result ? "" : result.error();
    };
    RendezvousExpectation expected{check_.pop_key, kNow + kWindow, binding_, false};
    EXPECT_EQ(error_of(text, expected), "");
    expected.now_us = kNow + kWindow + 1;
    EXPECT_EQ(error_of(text, expected), "stale ZQ-RV1 signature timestamp");
    expected.now_us = kNow - kWindow - 1;
    EXPECT_EQ(error_of(text, expected), "future ZQ-RV1 signature timestamp");
    expected.now_us = kNow;

    expected.known_federated = true;
    EXPECT_EQ(error_of(text, expected), "ZQ-RV1 RELAY reply for a known-federated host (downgrade refused)");
    expected.known_federated = false;
    expected.binding->host_digest[0] ^= 1;
    EXPECT_EQ(error_of(text, expected), "bad ZQ-RV1 v2 signature");
    expected.binding->client_request_nonce[0] ^= 1;
    EXPECT_EQ(error_of(text, expected), "ZQ-RV1 client_request_nonce does not match this attempt");
    expected.binding = binding_;

    struct Case {
        const char* mode;
        const char* error;
    };
    static constexpr Case kCases[] = {{"", "ZQ-RV1 mode: missing rendezvous mode"},
                                      {"mode=0 mode=0", "ZQ-RV1 mode: duplicate rendezvous mode"},
                                      {"mode=00", "ZQ-RV1 mode: bad rendezvous mode value"},
                                      {"mode=1", "ZQ-RV1 RELAY reply carried a non-RELAY mode"}};
    for (const Case& one : kCases) {
        std::string changed = text;
        changed.replace(changed.find("mode=0"), 6, one.mode);
        EXPECT_EQ(error_of(changed, expected), one.error);
    }
    std::string unbound = build_rv1_relay_reply({}, key_, kNow, std::nullopt, std::nullopt);
    EXPECT_EQ(error_of(unbound, expected), "v1-only ZQ-RV1 reply refused under rv=2 version lock");
}

TEST_F(SignedReplies, InvalidRelayRepliesAreRejectedWithAReason) {
    struct Case {
        const char* text;
        const char* error;
    };
    static constexpr Case kCases[] = {
        {"ZQ-RV1 ERROR reason=unknown_host", "unexpected reply prefix"},
        {"ZQ-RV1 RELAY region=SG", "missing relay addr"},
        {"ZQ-RV1 RELAY addr=here", "bad relay addr: invalid socket address"},
        {"ZQ-RV1 RELAY addr=1.2.3.4:5 nonce=x", "bad ZQ-RV1 nonce"},
        {"ZQ-RV1 RELAY addr=1.2.3.4:5 sig=ab", "bad hex length"},
        {"ZQ-RV1 RELAY addr=1.2.3.4:5", "missing ZQ-RV1 nonce"},
        {"ZQ-RV1 RELAY addr=1.2.3.4:5 nonce=1 timestamp_us=2", "missing ZQ-RV1 signature"}};
    for (const Case& one : kCases) {
        EXPECT_EQ(verify_relay(bytes_of(one.text), {check_.pop_key, kNow, {}, false}).error(), one.error);
    }
}

TEST_F(SignedReplies, OnlyRelayRepliesExpireWithoutABinding) {
    constexpr std::uint64_t kDay = 86'400'000'000;
    FederatedHint hint{7, true, "HK"};
    check_.now_us = kNow + kDay;
    EXPECT_FALSE(parse_federated_hint(bytes_of(build_federated_hint(hint, key_, kNow, binding_)), check_));
    check_.binding.reset();
    EXPECT_EQ(parse_federated_hint(bytes_of(build_federated_hint(hint, key_, kNow, {})), check_), hint);
    std::string reply = build_fed_reply({}, key_, kNow, {}).value();
    EXPECT_TRUE(parse_fed_reply(bytes_of(reply), check_));
    reply.replace(reply.find("tcp_required=1"), 14, "tcp_required=0");
    EXPECT_EQ(parse_fed_reply(bytes_of(reply), check_).error(), "ZQ-RV1 FED-REPLY: bad signature");
}

TEST_F(SignedReplies, HomeRegionsHaveUpTo64Bytes) {
    FederatedReply reply;
    reply.home_region = std::string(64, 'r');
    EXPECT_TRUE(build_fed_reply(reply, key_, kNow, binding_));
    reply.home_region += 'r';
    EXPECT_EQ(build_fed_reply(reply, key_, kNow, binding_).error(), "fed reply home_region too long");
}

}  // namespace
}  // namespace quillomar::protocol

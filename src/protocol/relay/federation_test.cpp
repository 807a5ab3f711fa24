#include "protocol/relay/federation_request.h"
#include "protocol/relay/home_status.h"
#include "protocol/relay/peer_record.h"
#include "protocol/relay/relay_attach.h"
#include "protocol/relay/relay_cookies.h"
#include "protocol/relay/tunnel_frame.h"
#include "protocol/testing/relay_vectors.h"

namespace quillomar::protocol {
namespace {

using testing::Json;
using testing::vector_bytes;

void expect_error(const Json& vector, const std::string& name, ByteView bytes) {
    if (name.starts_with("FED-ATTEMPT-OPEN")) {
        testing::expect_refused(vector, decode_fed_attempt_open_v1(bytes));
    } else if (name.starts_with("ZQ-FED-HOME-STATUS")) {
        testing::expect_refused(vector, decode_home_status(bytes));
    } else {
        testing::expect_refused(vector, decode_zq_rv1_fed_request_v2(bytes));
    }
}

template <typename Request>
Request request_of(const Json& fields) {
    Request request;
    request.connection_id = fields.at("connection_id");
    request.host_id = fields.at("host_id");
    request.controller_public_key = testing::fixed(fields, "controller_public_key");
    request.candidate_nonce = testing::fixed(fields, "candidate_nonce");
    request.client_addr = testing::optional_address(fields, "client_addr");
    return request;
}

/// Returns the controller's proof for the home relay's challenge. Everything that the home relay can't know
/// is zero.
ZqRv1FedAttach attach_of(const Json& fields) {
    TcpAttachChallengeRequest leg{fields.at("connection_id"), fields.at("host_id"), "client",
                                  fields.at("home_region"), testing::address(fields, "home_tcp_addr")};
    TcpClientAuthorization authorization;
    authorization.controller_public_key = testing::public_key(fields, "controller_secret_key");
    authorization.candidate_nonce = testing::fixed(fields, "candidate_nonce");
    authorization.challenge_nonce = Nonce32(testing::fixed(fields, "home_challenge_nonce"));
    return {leg.connection_id, authorization.candidate_nonce,
            testing::sign(fields, "controller_secret_key",
                          tcp_client_candidate_authz_preimage_v2(leg, authorization))};
}

HomeStatusRecord home_status_of(const Json& fields) {
    HomeStatusRecord record;
    record.host_id = fields.at("host_id");
    record.region = fields.at("region");
    record.cid = fields.at("connection_id");
    record.generation = fields.at("generation");
    record.epoch = fields.at("epoch");
    record.seq = fields.at("seq");
    record.issued_at = fields.at("issued_at");
    record.ttl = fields.at("ttl");
    record.federated = fields.at("federated");
    record.ready = fields.at("ready");
    record.signature = testing::sign(fields, "federation_secret", home_status_preimage(record));
    return record;
}

PeerRecord peer_record_of(const Json& fields) {
    PeerRecord record = testing::unsigned_peer_record(fields, "pop_region", "generation");
    record.owner_signature = testing::sign(fields, "host_secret_key", bytes_of(pop_peer_record_v2(record)));
    return record;
}

void expect_tunnel_frame(const TunnelFrame& frame, const Bytes& bytes) {
    EXPECT_EQ(encode_tunnel_frame(frame), bytes);
    EXPECT_EQ(decode_tunnel_body(ByteView(bytes).subspan(4)), frame);
}

TEST(Federation, MatchesTheTestVectors) {
    for (const Json& vector : testing::load_vectors("vectors/relay_federation.json")) {
        std::string name = vector.at("name");
        SCOPED_TRACE(name);
        Bytes bytes = vector_bytes(vector.at("bytes"));
        if (vector.contains("error")) {
            expect_error(vector, name, bytes);
            continue;
        }
        const Json& fields = vector.at("fields");
        if (name.starts_with("ZQ-RV1-FED-REQUEST-v2")) {
            auto request = request_of<ZqRv1FedRequestV2>(fields);
            request.request_nonce = testing::fixed(fields, "request_nonce");
            request.cookie = vector_bytes(fields.at("cookie"));
            testing::expect_message(vector, request, encode_zq_rv1_fed_request_v2(request).value(),
                                    decode_zq_rv1_fed_request_v2(bytes));
        } else if (name.starts_with("Entry cookie")) {
            auto cookie = fed_entry_cookie(
                testing::secret(fields, "federation_secret"), fields.at("connection_id"),
                testing::fixed(fields, "controller_public_key"), testing::address(fields, "source"));
            EXPECT_EQ(base::to_hex(cookie), base::to_hex(bytes));
        } else if (name.starts_with("ZQ-RV1-FED-ATTACH-v1")) {
            ZqRv1FedAttach attach = attach_of(fields);
            testing::expect_message(vector, attach, encode_zq_rv1_fed_attach(attach),
                                    decode_zq_rv1_fed_attach(bytes));
        } else if (name == "FED-ATTEMPT-OPEN-v1") {
            auto open = request_of<FedAttemptOpen>(fields);
            open.region = fields.at("region");
            testing::expect_message(vector, open, encode_fed_attempt_open_v1(open).value(),
                                    decode_fed_attempt_open_v1(bytes));
        } else if (name.starts_with("ZQ-FED-HOME-REPLY-v1")) {
            FedHomeReply reply{testing::fixed(fields, "challenge"), fields.at("home_region"),
                               testing::address(fields, "home_relay_addr"), true};
            EXPECT_EQ(encode_fed_home_reply_v1(reply), bytes);
            EXPECT_EQ(decode_fed_home_reply_v1(bytes), reply);
        } else if (name == "ZQ-FED1 DELTA") {
            PeerRecord record = peer_record_of(fields);
            EXPECT_EQ(encode_federation_delta(record), text_of(bytes));
            EXPECT_EQ(decode_federation_delta(bytes), record);
        } else if (name == "ZQ-FED-HOME-STATUS-v1") {
            HomeStatusRecord record = home_status_of(fields);
            testing::expect_message(vector, record, encode_home_status(record).value(),
                                    decode_home_status(bytes));
        } else if (name == "Tunnel frame: OPEN") {
            EXPECT_EQ(fields.at("kind"), "pending");
            expect_tunnel_frame(tunnel::Open{fields.at("stream_id"), tunnel::StreamKind::Pending,
                                             fields.at("key"), fields.at("tag")},
                                bytes);
        } else if (name.starts_with("Tunnel frame: CLOSE")) {
            expect_tunnel_frame(tunnel::Close{fields.at("stream_id"), fields.at("reason")}, bytes);
        } else {
            ADD_FAILURE() << "no message with this name";
        }
    }
}

TEST(Federation, WriterAndReaderHaveTheSameRequestLimits) {
    ZqRv1FedRequest request;
    request.host_id = std::string(128, 'h');
    request.cookie.resize(256);
    Bytes encoded = encode_zq_rv1_fed_request(request).value();
    EXPECT_EQ(decode_zq_rv1_fed_request(encoded), request);
    EXPECT_TRUE(is_fed_request(encoded));

    Bytes longer_cookie = encoded;
    longer_cookie[longer_cookie.size() - 256 - 1] = 1;
    EXPECT_EQ(decode_zq_rv1_fed_request(longer_cookie).error(), "fed-request cookie too long");
    EXPECT_EQ(decode_zq_rv1_fed_request(ByteView(encoded).first(20)).error(), "missing fed-request tag");

    request.cookie.push_back(0);
    EXPECT_EQ(encode_zq_rv1_fed_request(request).error(), "fed-request cookie too long");
    request.host_id += 'h';
    EXPECT_EQ(encode_zq_rv1_fed_request(request).error(), "fed-request host_id too long");
    FedAttemptOpen open;
    open.region = std::string(65, 'r');
    EXPECT_EQ(encode_fed_attempt_open_v1(open).error(), "attempt-open region too long");
}

TEST(Federation, HomeRepliesKeepTheScopeOfAnAddress) {
    FedHomeReply reply;
    reply.home_relay_addr = base::SocketAddress::parse("[fe80::1%7]:21231").value();
    EXPECT_EQ(decode_fed_home_reply_v1(encode_fed_home_reply_v1(reply).value()), reply);
}

TEST(Federation, InvalidDeltasAreRejectedWithAReason) {
    const std::string good =
        encode_federation_delta({"cid:1", {}, "HK", {}, base::IpAddress::v4(8, 8, 8, 8), 7, {}});
    ASSERT_TRUE(decode_federation_delta(bytes_of(good)));
    struct Case {
        const char* from;
        const char* to;
        const char* error;
    };
    static constexpr Case kCases[] = {
        {"DELTA", "OTHER", "expected ZQ-FED1 DELTA"},
        {"version=2", "version=02", "unsupported ZQ-FED1 DELTA version"},
        {"version=2", "version=2 owner_public_key=0", "legacy owner_public_key deltas are not accepted"},
        {"peer_id=", "peer_id", "bad field peer_idcid:1; expected key=value"},
        {"peer_id=", "peer=", "missing peer_id"},
        {"host_public_key=0", "host_public_key=", "hex length must be even"},
        {"host_public_key=0", "host_public_key=x", "bad hex digit"},
        {"host_public_key=00", "host_public_key=0000", "hex field must decode to 32 bytes, got 33"},
        {"relay_addr=", "relay_addr=x", "bad relay_addr: invalid socket address"},
        {"public_ip=", "public_ip=x", "bad public_ip: invalid IP address"},
        {"generation=", "generation=-", "bad generation: not an unsigned 64-bit number"}};
    for (const Case& one : kCases) {
        std::string changed = good;
        changed.replace(changed.find(one.from), std::string_view(one.from).size(), one.to);
        EXPECT_EQ(decode_federation_delta(bytes_of(changed)).error(), one.error);
    }
}

TEST(Federation, HomeStatusFieldsHaveLengthLimits) {
    HomeStatusRecord record;
    record.host_id = std::string(128, 'h');
    record.region = std::string(16, 'r');
    Bytes frame = encode_home_status(record).value();
    EXPECT_EQ(frame.size(), 283u);
    EXPECT_EQ(decode_home_status(frame), record);
    frame.resize(291);
    EXPECT_EQ(decode_home_status(frame).error().detail, "trailing home-status bytes");
    frame.resize(292);
    EXPECT_EQ(decode_home_status(frame).error().detail, "home-status oversized");
    record.region += 'r';
    EXPECT_EQ(encode_home_status(record).error(), "home-status region length");
    record.host_id.clear();
    EXPECT_EQ(encode_home_status(record).error(), "home-status host_id length");
}

TEST(Federation, TunnelFramesOfEveryTypeRoundTrip) {
    const TunnelFrame frames[] = {tunnel::Open{1, tunnel::StreamKind::Established, 2, 3},
                                  tunnel::Data{1, Bytes(16379)},
                                  tunnel::Data{1, {}},
                                  tunnel::Credit{1, 2},
                                  tunnel::Close{1, 0},
                                  tunnel::CloseAck{1, 2},
                                  tunnel::Ping{},
                                  tunnel::Pong{},
                                  tunnel::Message{Bytes(1024)}};
    for (const TunnelFrame& frame : frames) {
        Bytes encoded = encode_tunnel_frame(frame).value();
        EXPECT_EQ(base::ByteReader(encoded).u32(), encoded.size() - 4);
        EXPECT_EQ(decode_tunnel_body(ByteView(encoded).subspan(4)), frame);
    }
    EXPECT_FALSE(encode_tunnel_frame(tunnel::Data{1, Bytes(16380)}));
    EXPECT_FALSE(encode_tunnel_frame(tunnel::Message{Bytes(1025)}));

    // An empty message, an unknown type, fields with a wrong length, an unknown kind, unknown reasons, and a
    // message that is too long.
    Bytes open_of_kind_0(18);
    open_of_kind_0[0] = 1;
    Bytes long_message(1026);
    long_message[0] = 8;
    for (const Bytes& bad : {Bytes{}, Bytes{9}, Bytes{6, 0}, Bytes(10, 3), Bytes{4, 0, 0, 0, 1, 0},
                             Bytes{4, 0, 0, 0, 1, 5}, Bytes{2, 0, 0, 0}, open_of_kind_0, long_message}) {
        EXPECT_FALSE(decode_tunnel_body(bad)) << base::to_hex(bad);
    }
}

}  // namespace
}  // namespace quillomar::protocol

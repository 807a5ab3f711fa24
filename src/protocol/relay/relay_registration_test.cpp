#include "protocol/relay/relay_registration.h"

#include <bit>

#include "protocol/relay/peer_record.h"
#include "protocol/relay/registration_status.h"
#include "protocol/relay/relay_cookies.h"
#include "protocol/relay/relay_keepalive.h"
#include "protocol/relay/snapshot_field.h"
#include "protocol/testing/relay_vectors.h"

namespace quillomar::protocol {
namespace {

using testing::Json;
using testing::vector_bytes;

/// Fills in the fields that all versions share. Call it after the version's own fields are set, because the
/// signature covers them.
template <typename Registration>
Registration sign(const Json& fields, Registration registration, Bytes (*preimage)(const Registration&)) {
    registration.host_public_key = testing::public_key(fields, "host_secret_key");
    registration.host_id = fields.at("host_id");
    registration.timestamp_us = fields.at("timestamp_us");
    registration.nonce = fields.at("nonce");
    registration.region = fields.at("region");
    registration.registration_signature = testing::sign(fields, "host_secret_key", preimage(registration));
    const PeerRecord record = testing::unsigned_peer_record(fields, "region", "nonce");
    registration.peer_record_signature =
        testing::sign(fields, "host_secret_key", bytes_of(pop_peer_record_v2(record)));
    return registration;
}

RegistrationV5 registration_v5_of(const Json& fields) {
    RegistrationV5 registration;
    registration.material_digest = testing::fixed(fields, "material_digest");
    registration.cookie = RegistrationCookie(testing::fixed(fields, "cookie"));
    return sign(fields, registration, registration_v5_preimage);
}

void expect_error(const Json& vector, const std::string& name, ByteView bytes) {
    if (name.starts_with("Registration v4")) {
        testing::expect_refused(vector, decode_registration_v4(bytes));
    } else if (name.starts_with("Registration v5")) {
        testing::expect_refused(vector, decode_registration_v5(bytes));
    } else if (name.starts_with("Registration")) {
        testing::expect_refused(vector, decode_registration_v2_v3(bytes));
    } else {
        testing::expect_refused(vector, decode_keepalive_v3(bytes));
    }
}

TEST(RelayRegistration, MatchesTheTestVectors) {
    for (const Json& vector : testing::load_vectors("vectors/relay_registration.json")) {
        std::string name = vector.at("name");
        SCOPED_TRACE(name);
        Bytes bytes = vector_bytes(vector.at("bytes"));
        if (vector.contains("error")) {
            expect_error(vector, name, bytes);
            continue;
        }
        const Json& fields = vector.at("fields");
        if (name.starts_with("Registration v3")) {
            RelayRegistration registration;
            registration.version_3 = true;
            for (const Json& key : fields.at("trusted_controller_keys")) {
                registration.trusted_controller_keys.push_back(testing::Fixed{vector_bytes(key)});
            }
            EXPECT_EQ(decode_registration_v2_v3(bytes),
                      sign(fields, registration, registration_v2_v3_preimage));
        } else if (name.starts_with("POP peer record")) {
            EXPECT_EQ(pop_peer_record_v2(testing::unsigned_peer_record(fields, "region", "nonce")),
                      text_of(bytes));
        } else if (name.starts_with("Registration v4")) {
            RelayRegistrationV4 registration;
            registration.material = {
                vector_bytes(fields.at("snapshot")), testing::fixed(fields, "snapshot_signer_key"),
                testing::fixed(fields, "snapshot_signature"), vector_bytes(fields.at("host_binding")),
                testing::fixed(fields, "host_binding_signature")};
            registration = sign(fields, registration, registration_v4_preimage);
            EXPECT_EQ(decode_registration_v4(bytes), registration);
            EXPECT_EQ(decode_registration_v4(build_v4_registration(registration).value()), registration);
        } else if (name == "Registration v5: bound") {
            RegistrationV5 registration = registration_v5_of(fields);
            testing::expect_message(vector, registration, build_v5_registration(registration),
                                    decode_registration_v5(bytes));
        } else if (name.starts_with("Registration v5: the signed bytes")) {
            EXPECT_EQ(registration_v5_preimage(registration_v5_of(fields)), bytes);
        } else if (name.starts_with("Registration cookie")) {
            RegistrationCookie cookie =
                rendezvous_cookie(testing::secret(fields, "cookie_key"), testing::address(fields, "source"),
                                  testing::fixed(fields, "host_public_key"), fields.at("minute"));
            EXPECT_EQ(base::to_hex(cookie), base::to_hex(bytes));
        } else if (name.starts_with("Keepalive v3")) {
            RelayKeepalive keepalive;
            keepalive.host_id = crypto::derive_device_id_hex(testing::public_key(fields, "host_secret_key"));
            keepalive.connection_id = *crypto::derive_connection_id(keepalive.host_id);
            keepalive.timestamp_us = fields.at("timestamp_us");
            keepalive.region = fields.at("region");
            keepalive.live_addr = testing::address(fields, "live_addr");
            keepalive.lan_addr = testing::address(fields, "lan_addr");
            keepalive.signature = testing::sign(fields, "host_secret_key", live_addr_preimage_v3(keepalive));
            testing::expect_message(vector, keepalive, encode_keepalive_v3(keepalive).value(),
                                    decode_keepalive_v3(bytes));
        } else if (name.starts_with("Registration status")) {
            RegStatus status;
            status.connection_id = fields.at("connection_id");
            status.region = fields.at("region");
            status.status = static_cast<RegStatusCode>(fields.at("status").get<int>());
            status.cookie = RegistrationCookie(testing::fixed(fields, "cookie"));
            status.timestamp_us = fields.at("timestamp_us");
            status.nonce = fields.at("nonce");
            status.signature = testing::sign(fields, "pop_secret_key", regstatus_bound_preimage_v1(status));
            testing::expect_message(vector, status, encode_regstatus_v1(status), parse_regstatus_v1(bytes));
        } else if (name == "Observed-address echo") {
            ObservedAddrEcho echo;
            echo.observed_addr = testing::address(fields, "observed_addr");
            echo.connection_id = fields.at("connection_id");
            echo.region = fields.at("region");
            echo.timestamp_us = fields.at("timestamp_us");
            echo.nonce = echo.timestamp_us ^ std::rotl(echo.connection_id, 17);
            echo.signature = testing::sign(fields, "pop_secret_key", observed_addr_echo_preimage_v1(echo));
            testing::expect_message(vector, echo, encode_observed_addr_echo(echo).value(),
                                    parse_observed_addr_echo(bytes));
        } else {
            ADD_FAILURE() << "no message with this name";
        }
    }
}

TEST(RelayRegistration, ProbesNeitherCarryNorSignACookie) {
    RegistrationV5 probe;
    Bytes encoded = build_v5_registration(probe);
    EXPECT_EQ(decode_registration_v5(encoded), probe);
    RegistrationV5 bound = probe;
    bound.cookie.emplace();
    EXPECT_EQ(build_v5_registration(bound).size(), encoded.size() + 16);
    EXPECT_EQ(registration_v5_preimage(bound).size(), registration_v5_preimage(probe).size() + 16);
    encoded[7] = 'X';
    EXPECT_EQ(decode_registration_v5(encoded).error(), RegistrationV5Error::NotV5);
}

TEST(RelayRegistration, SnapshotsAreCompressedOnlyWhenThatHelps) {
    Bytes noise(300);
    for (std::size_t i = 0; i < noise.size(); ++i) noise[i] = static_cast<std::uint8_t>(i * i * 31 >> 3);
    EXPECT_EQ(encode_snapshot_field(noise)[0], 0);
    EXPECT_EQ(decode_snapshot_field(encode_snapshot_field(noise)), noise);
    EXPECT_EQ(decode_snapshot_field(encode_snapshot_field({})), Bytes());

    Bytes longest(16384, 'S');
    Bytes field = encode_snapshot_field(longest);
    EXPECT_LT(field.size(), 100u);
    EXPECT_EQ(decode_snapshot_field(field), longest);
    longest.push_back('S');
    EXPECT_EQ(decode_snapshot_field(encode_snapshot_field(longest)).error(), "snapshot inflate failed");

    Bytes cut(field.begin(), field.end() - 1);
    EXPECT_EQ(decode_snapshot_field(cut).error(), "snapshot inflate failed");
    Bytes raw(16386);
    EXPECT_EQ(decode_snapshot_field(raw).error(), "raw snapshot too large");
    raw.pop_back();
    EXPECT_EQ(decode_snapshot_field(raw).value().size(), 16384u);
    EXPECT_EQ(decode_snapshot_field({}).error(), "empty snapshot field");
    EXPECT_EQ(decode_snapshot_field(Bytes{2}).error(), "bad snapshot encoding flag");
}

TEST(RelayRegistration, BindingsHaveUpTo8192Bytes) {
    RelayRegistrationV4 registration;
    registration.material.host_binding.resize(8192);
    Bytes encoded = build_v4_registration(registration).value();
    EXPECT_EQ(decode_registration_v4(encoded), registration);
    encoded[encoded.size() - 3 * 64 - 8192 - 1] = 1;  // announces and contains one byte too many
    encoded.push_back(0);
    EXPECT_EQ(decode_registration_v4(encoded).error(), "short host binding");
    registration.material.host_binding.push_back(0);
    EXPECT_EQ(build_v4_registration(registration).error(), "host binding too long");
}

TEST(RelayRegistration, EveryTruncationIsRejectedWithAReason) {
    RelayKeepalive keepalive;
    keepalive.region = "SG";
    keepalive.lan_addr = base::SocketAddress::parse("[fd00::1]:1");
    const Bytes whole = encode_keepalive_v3(keepalive).value();
    std::vector<std::string> errors;
    for (std::size_t length = 0; length < whole.size(); ++length) {
        std::string error = decode_keepalive_v3(ByteView(whole).first(length)).error().detail;
        if (errors.empty() || errors.back() != error) errors.push_back(error);
    }
    EXPECT_EQ(errors, (std::vector<std::string>{
                          "bad keepalive v3 tag", "short keepalive cid", "short keepalive timestamp",
                          "missing keepalive region len", "short keepalive region", "missing addr family",
                          "short ipv4 addr", "short ipv4 port", "missing keepalive host_id len",
                          "missing optional addr flag", "missing addr family", "short ipv6 addr",
                          "short ipv6 port", "short keepalive signature"}));
    Bytes longer = whole;
    longer.push_back(0);
    EXPECT_EQ(decode_keepalive_v3(longer).error().text(),
              "invalid relay registration v2: keepalive trailing bytes");
    Bytes not_utf8 = whole;
    not_utf8[37] = 0xFF;
    EXPECT_EQ(decode_keepalive_v3(not_utf8).error().detail, "keepalive region not utf8");
}

TEST(RelayRegistration, OldVersionsAreStillRead) {
    Bytes registration = to_bytes(bytes_of("ZQRELAY-REGISTER-v2"));
    registration.resize(197);
    EXPECT_EQ(decode_registration_v2_v3(registration), RelayRegistration());

    RelayKeepalive keepalive;
    keepalive.host_id = "host";
    Bytes encoded = encode_keepalive_v3(keepalive).value();
    encoded[19] = '2';
    encoded.erase(encoded.end() - 65);  // the flag before the LAN address
    EXPECT_EQ(decode_keepalive_v2(encoded), keepalive);
    EXPECT_EQ(decode_keepalive_v3(encoded).error().detail, "bad keepalive v3 tag");
    EXPECT_EQ(live_addr_preimage_v2(keepalive).size() + 1, live_addr_preimage_v3(keepalive).size());
}

TEST(RelayRegistration, StatusesHaveFourCodesAndACompleteCookieOrNone) {
    RegStatus status;
    status.region = "region";
    Bytes encoded = encode_regstatus_v1(status);
    EXPECT_EQ(encoded.size(), 123u);
    EXPECT_EQ(parse_regstatus_v1(encoded), status);
    constexpr std::size_t kStatusAt = 20 + 8 + 4 + 6;
    for (std::uint8_t code : {0, 5}) {
        encoded[kStatusAt] = code;
        EXPECT_EQ(parse_regstatus_v1(encoded).error(), RegistrationV5Error::Malformed);
    }
    encoded[kStatusAt] = 4;
    encoded[kStatusAt + 4] = 8;
    EXPECT_EQ(parse_regstatus_v1(encoded).error(), RegistrationV5Error::Malformed);
}

TEST(RelayErrors, HaveNamesForTheLog) {
    EXPECT_EQ(base::debug(RelayError(relay_error::PolicyDenied{PolicyDenyReason::Other})),
              "PolicyDenied { reason: Other }");
    EXPECT_EQ(base::debug(RelayError(relay_error::Protocol{protocol_error::PacketTooShort{5}})),
              "Protocol(PacketTooShort { actual: 5 })");
    EXPECT_EQ(base::debug(RelayDecodeError{"home-status cid"}),
              "RelayRegistrationParseError(\"home-status cid\")");
}

}  // namespace
}  // namespace quillomar::protocol

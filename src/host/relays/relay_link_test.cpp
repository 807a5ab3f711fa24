#include "host/relays/relay_link.h"

#include <gmock/gmock.h>

#include "base/testing/eventually.h"
#include "base/testing/loopback.h"
#include "crypto/identifiers.h"
#include "host/trust/testing/account.h"
#include "host/trust/trust_state.h"
#include "transport/testing/keys.h"

namespace quillomar::host {
namespace {

using protocol::RegStatus;
using protocol::RegStatusCode;
using ::testing::HasSubstr;
using ::testing::MatchesRegex;

/// Connects a host to a relay that the test plays.
class RelayLinkTest : public ::testing::Test {
 protected:
    RelayLink::Setup setup() {
        PopEntry pop{"SG", relay_addr_.text(), relay_addr_, {}, {"registration_v5"}, relay_.key};
        RelayLink::Setup setup{.host = host_,
                               .pops = {pop},
                               .fetch_material = [this](const std::stop_token&) { return material_.get(); }};
        setup.session.connection_id = connection_id_;
        setup.time_suspended = [this] { return suspended_; };
        setup.clock = std::make_shared<RelayClock>([this] { return base::unix_time_us() + clock_ahead_us_; });
        return setup;
    }

    /// Runs the host until it sends a message to the relay. Returns that message.
    protocol::Frame receive(Duration later = 0s) {
        now_ += later;
        std::array<std::uint8_t, protocol::Frame::kMaxLen> buffer;
        for (const Instant end = base::monotonic_now() + testing::kTimeout; base::monotonic_now() < end;) {
            link_->tick(now_);
            const auto received = relay_socket_.receive_from(buffer, base::monotonic_now() + 1ms);
            if (received) return protocol::Frame::decode(ByteView(buffer).first(received->size)).value();
        }
        ADD_FAILURE() << "received nothing from the host";
        return {};
    }
    protocol::RegistrationV5 receive_registration(Duration later = 0s) {
        return protocol::decode_registration_v5(receive(later).payload).value_or(protocol::RegistrationV5());
    }
    bool quiet() {
        link_->tick(now_);
        std::array<std::uint8_t, 8> buffer;
        return !relay_socket_.receive_from(buffer, base::monotonic_now() + 5ms);
    }

    /// Sends a message from the relay. Returns the line that the host logs.
    std::string send(Bytes payload, std::optional<base::SocketAddress> from = {}) {
        ::testing::internal::CaptureStdout();
        const protocol::Frame frame = protocol::relay_frame(connection_id_, std::move(payload));
        EXPECT_TRUE(link_->handle_relay_frame({frame, from.value_or(relay_addr_)}, now_));
        std::fflush(stdout);
        return ::testing::internal::GetCapturedStdout();
    }
    RegStatus status(RegStatusCode code, std::uint64_t nonce) const {
        RegStatus status{connection_id_, "SG", code, {}, base::unix_time_us(), nonce, {}};
        if (code == RegStatusCode::CookieRequired) status.cookie = {7, 7};
        return status;
    }
    std::string send(RegStatus status) {
        status.signature = relay_.sign(protocol::regstatus_bound_preimage_v1(status));
        return send(protocol::encode_regstatus_v1(status));
    }
    std::string send(protocol::ObservedAddrEcho echo) {
        echo.signature = relay_.sign(protocol::observed_addr_echo_preimage_v1(echo));
        return send(protocol::encode_observed_addr_echo(echo).value());
    }

    testing::HostState state_;
    const testing::KeyHolder relay_{4};
    const base::UdpSocket relay_socket_ = testing::loopback_socket();
    const base::SocketAddress relay_addr_ = relay_socket_.local_address().value();
    const std::shared_ptr<const transport::DeviceIdentity> host_ =
        std::make_shared<const transport::DeviceIdentity>(testing::identity_of(testing::seed(1)));
    const std::uint64_t connection_id_ = crypto::derive_connection_id(host_->device_id).value();
    const HostSocket listener_ = HostSocket::bind(testing::kLoopback).value();
    base::Guarded<RegistrationPreparation::Material> material_;
    Instant now_ = Instant() + 24h;
    Duration suspended_ = 1h;
    std::atomic<std::uint64_t> clock_ahead_us_ = 0;
    std::optional<RelayLink> link_{std::in_place, setup(), listener_};
};

TEST_F(RelayLinkTest, RegistersWithTheCookieOfTheRelay) {
    const auto probe = receive_registration();
    EXPECT_FALSE(probe.cookie);
    EXPECT_EQ(probe.region, "SG");
    EXPECT_GE(probe.nonce, probe.timestamp_us) << "even if the last nonce isn't known";
    EXPECT_TRUE(crypto::default_suite().ed25519_verify(
        host_->public_key, protocol::registration_v5_preimage(probe), probe.registration_signature));

    EXPECT_THAT(send(status(RegStatusCode::CookieRequired, probe.nonce)), HasSubstr("cookie_required"));
    const auto bound = receive_registration();
    EXPECT_EQ(bound.cookie, (protocol::RegistrationCookie{7, 7}));
    EXPECT_GT(bound.nonce, probe.nonce);
    EXPECT_GT(PersistentNonce(PersistentNonce::kRegistrations).next(0), bound.nonce) << "after a crash";
    EXPECT_EQ(send(status(RegStatusCode::RendezvousOk, bound.nonce)), "[register] sg: rendezvous_ok\n");
    EXPECT_TRUE(quiet());
    EXPECT_EQ(receive_registration(20s).cookie, bound.cookie);
    EXPECT_TRUE(quiet());
    suspended_ += 1h;
    EXPECT_EQ(receive_registration().cookie, bound.cookie) << "relays have forgotten the host by now";
}

TEST_F(RelayLinkTest, LogsTheSilenceOfARelayOnce) {
    ::testing::internal::CaptureStdout();
    for (int round = 0; round < 5; ++round) EXPECT_FALSE(receive_registration(21s).cookie);
    std::fflush(stdout);
    const std::string log = ::testing::internal::GetCapturedStdout();
    EXPECT_THAT(log, MatchesRegex(
                         "\\[register\\] sg: [^\n]*probe[^\n]*\n\\[register\\] sg: v5 无 REGSTATUS[^\n]*\n"));
}

TEST_F(RelayLinkTest, AcceptsMessagesOnlyFromItsRelay) {
    const std::uint64_t nonce = receive_registration().nonce;
    const RegStatus good = status(RegStatusCode::CookieRequired, nonce);
    const auto changed = [&](auto&& change) {
        RegStatus other = good;
        change(other);
        return send(other);
    };
    EXPECT_THAT(changed([](auto& s) { ++s.connection_id; }), HasSubstr("cid mismatch"));
    EXPECT_THAT(changed([](auto& s) { s.region = "HK"; }), HasSubstr("from unconfigured POP"));
    EXPECT_THAT(changed([](auto& s) { s.cookie.reset(); }), HasSubstr("cookie/status mismatch"));
    EXPECT_THAT(changed([](auto& s) { s.timestamp_us -= 301'000'000; }), HasSubstr("stale timestamp"));
    EXPECT_THAT(changed([](auto& s) { s.timestamp_us += 301'000'000; }), HasSubstr("future timestamp"));
    EXPECT_THAT(changed([](auto& s) { ++s.nonce; }), HasSubstr("nonce does not match"));
    EXPECT_THAT(send(protocol::encode_regstatus_v1(good)), HasSubstr("bad POP signature"));
    EXPECT_THAT(send(protocol::encode_regstatus_v1(good), testing::kLoopback), HasSubstr("unconfigured POP"));
    EXPECT_TRUE(quiet());
}

TEST_F(RelayLinkTest, KeepalivesContainTheObservedAddress) {
    (void)receive();
    const auto seen = base::SocketAddress::parse("5.6.7.8:1234").value();
    const protocol::ObservedAddrEcho echo{seen, connection_id_, "SG", 5, base::unix_time_us(), {}};
    EXPECT_THAT(send(echo), HasSubstr("live_addr=5.6.7.8:1234"));
    const auto keepalive = protocol::decode_keepalive_v3(receive().payload).value();
    EXPECT_EQ(keepalive.live_addr, seen);
    EXPECT_TRUE(crypto::default_suite().ed25519_verify(
        host_->public_key, protocol::live_addr_preimage_v3(keepalive), keepalive.signature));
    EXPECT_TRUE(link_->pop_status(now_)[0].relay_live);
    EXPECT_FALSE(link_->pop_status(now_ + 46s)[0].relay_live);

    now_ += 1s;
    EXPECT_THAT(send(echo), HasSubstr("nonce replay"));
    auto older = echo;
    --older.timestamp_us;
    EXPECT_THAT(send(older), HasSubstr("timestamp rollback"));
    link_.reset();
    link_.emplace(setup(), listener_);
    EXPECT_THAT(send(echo), HasSubstr("nonce replay")) << "even after a restart of the host";
}

TEST_F(RelayLinkTest, AcceptsOneEchoPerSecond) {
    (void)receive();
    protocol::ObservedAddrEcho echo{relay_addr_, connection_id_, "SG", 5, base::unix_time_us(), {}};
    const auto receive_live_address = [&] {
        return protocol::decode_keepalive_v3(receive().payload).value().live_addr;
    };
    send(echo);
    EXPECT_EQ(receive_live_address(), relay_addr_);
    for (const char* seen : {"5.6.7.8:1", "5.6.7.8:2", "5.6.7.8:3"}) {
        ++echo.timestamp_us;
        echo.observed_addr = base::SocketAddress::parse(seen).value();
        send(echo);
    }
    EXPECT_TRUE(quiet());
    now_ += 1s;
    EXPECT_EQ(receive_live_address(), echo.observed_addr) << "the newest address applies after a second";
    EXPECT_TRUE(quiet());
}

TEST_F(RelayLinkTest, TimestampsIncreaseEvenIfTheClockIsSetBack) {
    clock_ahead_us_ = 280'000'000;
    const auto receive_times = [&](Duration later) {
        const std::uint64_t registered = receive_registration(later).timestamp_us;
        protocol::ObservedAddrEcho echo{relay_addr_, connection_id_, "SG", 5, base::unix_time_us(), {}};
        send(echo);
        return std::pair(registered, protocol::decode_keepalive_v3(receive().payload).value().timestamp_us);
    };
    const auto [registered, kept_alive] = receive_times(0s);
    clock_ahead_us_ = 0;
    const auto [registered_again, kept_alive_again] = receive_times(10s);
    EXPECT_GT(registered_again, registered);
    EXPECT_GT(kept_alive_again, kept_alive);

    link_.reset();
    link_.emplace(setup(), listener_);
    EXPECT_GT(receive_registration().timestamp_us, kept_alive_again) << "even if the host has restarted";

    clock_ahead_us_ = 3'600'000'000;
    (void)receive_times(10s);
    clock_ahead_us_ = 0;
    const std::uint64_t corrected = receive_times(10s).first;
    EXPECT_LE(corrected, base::unix_time_us()) << "relays have rejected the time that was an hour ahead";
}

TEST_F(RelayLinkTest, ForgedEchoesAreCheapToReject) {
    (void)receive();
    const std::uint64_t now_ms = base::unix_time_ms();
    const auto last_believed = [&] { return link_->pop_status(now_)[0].last_echo_at_ms.value() - now_ms; };
    protocol::ObservedAddrEcho echo{relay_addr_, connection_id_, "SG", 5, now_ms * 1000, {}};
    const Bytes forged = protocol::encode_observed_addr_echo(echo).value();
    EXPECT_THAT(send(forged, testing::kLoopback), HasSubstr("not a configured POP"));
    EXPECT_THAT(send(forged), HasSubstr("bad pop echo signature"));
    send(echo);
    EXPECT_EQ(last_believed(), 0) << "a few forgeries don't block genuine echoes";
    now_ += 1s;
    echo.timestamp_us += 7'000;
    const Bytes flood = protocol::encode_observed_addr_echo(echo).value();
    for (int i = 0; i < 100; ++i) send(flood);
    send(echo);
    EXPECT_EQ(last_believed(), 0) << "the signature check budget is used up";
    now_ += 1s;
    send(echo);
    EXPECT_EQ(last_believed(), 7);
}

TEST_F(RelayLinkTest, DoesntRegisterWithoutTheAccountService) {
    material_.set(fail(AdmissionBlockReason{"snapshot_http_503", "trust-snapshot fetch: HTTP 503"}));
    const auto blocked = [&](Duration later) {
        now_ += later;
        ::testing::internal::CaptureStderr();
        for (const Instant end = base::monotonic_now() + testing::kTimeout; base::monotonic_now() < end;) {
            link_->tick(now_);
            if (link_->take_changed()) break;
        }
        return ::testing::internal::GetCapturedStderr();
    };
    EXPECT_THAT(blocked(0s),
                HasSubstr("BLOCKED: no v4 admission artifacts (snapshot_http_503: trust-snapshot fetch: "
                          "HTTP 503); NO registration sent to any POP (no v2/v3 fallback), controllers "
                          "cannot reach this host through a POP. Attempt 1, next in 10s"));
    EXPECT_EQ(blocked(10s), "") << "the same reason isn't logged again";
    EXPECT_EQ(link_->registration_status().state, "blocked");
    EXPECT_EQ(link_->registration_status().state_reason, "snapshot_http_503");

    material_.set(protocol::AdmissionMaterial());
    EXPECT_TRUE(quiet()) << "the host now retries after 20 seconds";
    ::testing::internal::CaptureStderr();
    EXPECT_NE(receive_registration(20s).nonce, 0u);
    EXPECT_THAT(::testing::internal::GetCapturedStderr(),
                HasSubstr("available again after 2 failed attempt(s)"));
    EXPECT_EQ(link_->registration_status().state, "v4");
}

TEST_F(RelayLinkTest, RegistersAsSoonAsTheAccountAcceptsTheHost) {
    material_.set(fail(AdmissionBlockReason{"snapshot_http_403", ""}));
    record_config_issue("host_not_registered");
    EXPECT_TRUE(testing::eventually("the registration is blocked", [&] {
        link_->tick(now_);
        return link_->registration_status().state == "blocked";
    }));
    material_.set(protocol::AdmissionMaterial());
    EXPECT_TRUE(quiet());
    record_config_issue(std::nullopt);
    EXPECT_NE(receive_registration().nonce, 0u);
}

TEST_F(RelayLinkTest, StaysRegisteredWhileItsAdmissionMaterialIsValid) {
    const auto next_round = [&](Duration later, const RegistrationPreparation::Material& material) {
        material_.set(material);
        now_ += later;
        for (int passes = 0; passes < 100; ++passes) {
            link_->tick(now_);
            std::this_thread::sleep_for(1ms);
        }
        return link_->registration_status().state;
    };
    protocol::AdmissionMaterial papers;
    papers.snapshot = testing::SignedDocument("ZQ-trust-snapshot-v4",
                                              testing::snapshot_body(4, base::unix_time_ms()), relay_)
                          .body;
    const AdmissionBlockReason silence{"snapshot_network_error", "", true};
    EXPECT_EQ(next_round(0s, papers), "v4");
    const std::uint64_t first = receive_registration().nonce;
    send(status(RegStatusCode::RendezvousOk, first));
    EXPECT_EQ(next_round(20s, fail(silence)), "v4");
    EXPECT_GT(receive_registration().nonce, first);
    EXPECT_EQ(next_round(2s, fail(AdmissionBlockReason{"snapshot_http_403", ""})), "blocked");

    EXPECT_EQ(next_round(10s, protocol::AdmissionMaterial()), "v4");
    EXPECT_EQ(next_round(20s, fail(silence)), "blocked") << "the material has expired";
    EXPECT_EQ(next_round(2s, fail(silence)), "blocked");
    EXPECT_EQ(next_round(4s, papers), "v4") << "retried soon";
}

TEST_F(RelayLinkTest, SendsPunchesToControllersAnnouncedByTheRelay) {
    (void)receive();
    const auto pop = setup().pops[0];
    protocol::PunchInstruction punch{connection_id_,
                                     base::SocketAddress::parse("100.64.1.2:99").value(),
                                     "SG",
                                     5,
                                     base::unix_time_us(),
                                     {}};
    const auto check = [&](auto&& change) {
        protocol::PunchInstruction other = punch;
        change(other);
        other.signature = relay_.sign(protocol::punch_signed_preimage_v1(other));
        const auto frame = protocol::relay_frame(
            connection_id_, to_bytes(bytes_of(protocol::encode_punch_instruction(other))));
        const auto client = check_punch_frame(frame, connection_id_, pop, base::unix_time_us());
        return client ? client->text() : client.error();
    };
    EXPECT_EQ(check([](auto&) {}), "100.64.1.2:99");
    EXPECT_EQ(check([](auto& p) { ++p.connection_id; }), "payload cid mismatch");
    EXPECT_EQ(check([](auto& p) { p.region = "HK"; }), "region mismatch");
    EXPECT_EQ(check([](auto& p) { p.timestamp_us -= 301'000'000; }), "stale timestamp");
    for (const char* local :
         {"10.0.0.1:9", "127.0.0.1:9", "172.31.0.1:9", "198.51.100.1:9", "224.0.0.1:9", "255.255.255.255:9",
          "5.6.7.8:0", "[::1]:9", "[fe80::1]:9", "[fd00::1]:9", "[2001:db8::1]:9", "[::]:9", "0.1.2.3:9"}) {
        const auto to_there = [&](auto& p) { p.client_addr = base::SocketAddress::parse(local).value(); };
        EXPECT_EQ(check(to_there), "client addr is not global routable") << local;
    }
    EXPECT_THAT(send(to_bytes(bytes_of(protocol::encode_punch_instruction(punch)))),
                HasSubstr("bad pop punch signature"));
}

}  // namespace
}  // namespace quillomar::host

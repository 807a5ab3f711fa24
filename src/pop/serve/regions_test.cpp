#include <gmock/gmock.h>

#include "pop/federation/testing/region.h"
#include "pop/serve/serve.h"
#include "pop/testing/fake_host.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::pop {
namespace {

using ::testing::HasSubstr;
using testing::Region;
using ::testing::StartsWith;

const base::SocketAddress kAdvertised = base::SocketAddress::parse("8.8.8.8:21230").value();
const crypto::Secret32 kSigningKey = testing::seed(9);

/// A relay that runs as long as it lives.
class RunningRelay {
 public:
    explicit RunningRelay(const ServeSettings& settings)
        : server_(RelayServer::start(settings).value()),
          loop_(base::Thread::start("serve", [this] { EXPECT_TRUE(server_->run(shutdown_)); }).value()) {}
    ~RunningRelay() {
        shutdown_.request();
        loop_.join();
    }

 private:
    Shutdown shutdown_;
    std::unique_ptr<RelayServer> server_;
    base::Thread loop_;
};

class RegionsTest : public ::testing::Test {
 protected:
    RegionsTest() {
        for (const Region* region : {&sg_, &hk_}) region->write_files(folder_);
        start(sg_, hk_, entry_);
        start(hk_, sg_, home_);
        host_.relay_addr = kAdvertised;
    }

    void start(const Region& own, const Region& other, std::optional<RunningRelay>& relay) {
        own.set_environment(environment_, folder_);
        ServeSettings settings;
        settings.bind = own.as_peer().address;
        settings.probe_bind = testing::kLoopback;
        settings.region = own.name();
        settings.advertised_relay = settings.advertised_tcp_relay = kAdvertised;
        settings.signing_key = kSigningKey;
        settings.federation_peers = {other.as_peer()};
        settings.federation_secret = own.secret();
        relay.emplace(settings);
    }
    void register_host() {
        const base::UdpSocket host = testing::loopback_socket();
        ASSERT_TRUE(host.send_to(host_.registration(hk_.name(), {controller_}), hk_.as_peer().address));
    }

    std::string ask(ByteView question, Duration patience) const {
        EXPECT_TRUE(client_.send_to(question, sg_.as_peer().address));
        std::array<std::uint8_t, 1500> buffer;
        const auto answer = client_.receive_from(buffer, base::monotonic_now() + patience);
        return answer ? std::string(text_of(ByteView(buffer).first(answer->size))) : "";
    }
    /// Asks the entry relay until the answer begins like this.
    static std::string ask_until(const std::string& beginning, const std::function<std::string()>& ask) {
        std::string answer;
        for (const Instant end = base::monotonic_now() + 20s; base::monotonic_now() < end;) {
            answer = ask();
            if (answer.starts_with(beginning)) break;
        }
        return answer;
    }
    std::string rendezvous() const {
        return ask_until("ZQ-RV1 FEDERATED",
                         [&] { return ask(bytes_of("ZQ-RV1 REQUEST host_id=" + host_.id), 100ms); });
    }
    /// What the home relay lets the entry relay answer to a controller that has shown its address.
    std::string federated_rendezvous() const {
        protocol::ZqRv1FedRequestV2 request;
        request.connection_id = host_.connection_id;
        request.host_id = host_.id;
        request.controller_public_key = controller_;
        return ask_until("ZQ-RV1 FED-REPLY", [&] {
            crypto::fill_random(request.candidate_nonce);
            crypto::fill_random(request.request_nonce);
            request.cookie.clear();
            const std::string challenge = ask(protocol::encode_zq_rv1_fed_request_v2(request).value(), 100ms);
            const auto fields = protocol::fed_reply_kv(bytes_of(challenge), "FED-COOKIE");
            if (!fields) return challenge;
            request.cookie = base::from_hex(fields->get("cookie").value()).value();
            return ask(protocol::encode_zq_rv1_fed_request_v2(request).value(), 3s);
        });
    }

    testing::TemporaryFolder folder_;
    testing::ScopedEnvironment environment_;
    const Region sg_{"SG", 2}, hk_{"HK", 3};
    testing::FakeHost host_{1};
    const crypto::Ed25519PublicKey controller_ = testing::identity_of(testing::seed(2)).public_key;
    const base::UdpSocket client_ = testing::loopback_socket();
    std::optional<RunningRelay> entry_, home_;
};

TEST_F(RegionsTest, AControllerFindsAHostOfAnotherRegionAlsoAfterARestart) {
    register_host();
    EXPECT_THAT(rendezvous(), HasSubstr(" tcp_required=1 region=HK "));
    EXPECT_THAT(federated_rendezvous(), HasSubstr(" home_region=HK home_tcp_addr=8.8.8.8:21230 "));

    home_.reset();
    start(hk_, sg_, home_);
    register_host();
    EXPECT_THAT(federated_rendezvous(), StartsWith("ZQ-RV1 FED-REPLY"));

    entry_.reset();
    start(sg_, hk_, entry_);
    EXPECT_THAT(rendezvous(), StartsWith("ZQ-RV1 FEDERATED"));
    EXPECT_THAT(federated_rendezvous(), StartsWith("ZQ-RV1 FED-REPLY"));
}

}  // namespace
}  // namespace quillomar::pop

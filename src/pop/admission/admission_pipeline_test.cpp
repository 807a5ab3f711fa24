#include "pop/admission/admission_pipeline.h"

#include "base/testing/eventually.h"
#include "pop/admission/testing/admission_material.h"
#include "pop/admission/testing/trust_reader_service.h"

namespace quillomar::pop {
namespace {

using testing::KeyHolder;

struct Hosts final : HostPublisher {
    bool published(std::uint64_t connection_id) const override {
        return std::ranges::find(ids, connection_id) != ids.end();
    }
    bool publish(const AdmissionRequest& request, AdmittedSnapshot, Instant) override {
        ids.push_back(request.connection_id);
        return true;
    }
    void depublish(std::uint64_t connection_id) override { std::erase(ids, connection_id); }

    std::vector<std::uint64_t> ids;  // in the order of their admission
};

/// A trust reader that needs 20 ms per request, and hosts that all register at the same time.
class AdmissionPipelineTest : public ::testing::Test {
 protected:
    AdmissionPipelineTest() {
        reader_.configure(environment_);
        reader_.set_delay(20ms);
        pipeline_ =
            AdmissionPipeline::start(*read_trust_reader_settings(true).value(), "TEST", 10, [] {}).value();
    }
    std::uint64_t ask(std::uint64_t number) {
        const KeyHolder host(100 + number);
        AdmissionRequest request;
        protocol::RegistrationV5 registration;
        registration.host_id = crypto::derive_device_id_hex(host.key);
        registration.host_public_key = host.key;
        request.connection_id = *crypto::derive_connection_id(registration.host_id);
        request.source.ip = base::IpAddress::v4(10, 0, static_cast<std::uint8_t>(number), 1);
        request.registration = registration;
        request.material = std::make_shared<const protocol::AdmissionMaterial>(
            testing::AccountMaterial(host.key, KeyHolder(3), base::unix_time_ms()).signed_by(account_));
        const std::uint64_t connection_id = request.connection_id;
        EXPECT_FALSE(pipeline_->ask(std::move(request), hosts_, base::monotonic_now()));
        return connection_id;
    }
    ::testing::AssertionResult becomes_published(std::uint64_t connection_id) {
        return testing::eventually("a published host", [&] {
            pipeline_->apply_verdicts(hosts_, base::monotonic_now());
            return hosts_.published(connection_id);
        });
    }

    const KeyHolder account_{1};
    testing::TrustReaderService reader_{account_};
    testing::ScopedEnvironment environment_;
    std::unique_ptr<AdmissionPipeline> pipeline_;
    Hosts hosts_;
};

TEST_F(AdmissionPipelineTest, OverloadServesTheNewestRequestsFirst) {
    for (std::uint64_t number = 0; number < 100; ++number) ask(number);
    EXPECT_TRUE(becomes_published(ask(100)));
    EXPECT_LT(hosts_.ids.size(), 90u) << "older requests are still waiting";
}

TEST_F(AdmissionPipelineTest, OverloadQueriesNoHostTwiceInARow) {
    const std::uint64_t first = ask(0);
    ASSERT_TRUE(becomes_published(first));
    for (std::uint64_t number = 1; number < 20; ++number) ask(number);
    const auto before = hosts_.ids;
    ask(0);
    EXPECT_EQ(hosts_.ids.size(), before.size() + 1);
    EXPECT_EQ(hosts_.ids.back(), first);
}

}  // namespace
}  // namespace quillomar::pop

#include "pop/admission/admission_verdicts.h"

#include <set>

#include "pop/admission/testing/admission_material.h"

namespace quillomar::pop {
namespace {

using testing::KeyHolder;

struct Hosts final : HostPublisher {
    bool published(std::uint64_t connection_id) const override { return ids.contains(connection_id); }
    bool publish(const AdmissionRequest& request, AdmittedSnapshot, Instant) override {
        if (!has_room) return false;
        ids.insert(request.connection_id);
        return true;
    }
    void depublish(std::uint64_t connection_id) override { ids.erase(connection_id); }

    std::set<std::uint64_t> ids;
    bool has_room = true;
};

class AdmissionVerdictsTest : public ::testing::Test {
 protected:
    AdmissionRequest request(const KeyHolder& account) const {
        AdmissionRequest request;
        request.connection_id = kHost;
        protocol::RegistrationV5 registration;
        registration.host_id = crypto::derive_device_id_hex(host_.key);
        registration.host_public_key = host_.key;
        request.registration = registration;
        request.material = std::make_shared<const protocol::AdmissionMaterial>(
            testing::AccountMaterial(host_.key, KeyHolder(3), base::unix_time_ms()).signed_by(account));
        return request;
    }
    /// Starts a query and returns its number.
    std::uint64_t ask() {
        EXPECT_FALSE(queries_.start(request(account_), false, now_));
        return last_;
    }
    void answer(std::uint64_t number, AdmissionClass verdict) {
        RawTrustStatus status{
            "10000001",
            {testing::snapshot_body(4, 0).at("canonical_scope_bytes").get<std::string>().substr(4)},
            {"ak-1", base::to_hex(crypto::default_suite().transcript_hash(account_.canonical()))},
            5,
            {5}};
        verdicts_.apply({number,
                         crypto::derive_device_id_hex(host_.key),
                         {verdict, "as the test says", base::unix_time_ms() + lifetime_ms_},
                         status},
                        queries_, hosts_, now_);
    }
    void admit() {
        answer(ask(), AdmissionClass::Admitted);
        ASSERT_TRUE(published());
    }
    bool published() const { return hosts_.published(kHost); }

    const KeyHolder account_{1}, host_{2};
    const std::uint64_t kHost = *crypto::derive_connection_id(crypto::derive_device_id_hex(host_.key));
    Instant now_ = Instant() + 1h;
    std::uint64_t last_ = 0;
    std::uint64_t lifetime_ms_ = 60'000;  // lifetime of an admission
    AdmissionQueries queries_{[this](const AdmissionQueries::Query& query) {
                                  last_ = query.number;
                                  return true;
                              },
                              now_};
    AdmissionVerdicts verdicts_{now_};
    Hosts hosts_;
};

TEST_F(AdmissionVerdictsTest, DenialRemovesTheHostAndIsReportedOnce) {
    admit();
    answer(ask(), AdmissionClass::Denied);
    EXPECT_FALSE(published());
    EXPECT_TRUE(verdicts_.take_denial(kHost, now_));
    EXPECT_FALSE(verdicts_.take_denial(kHost, now_));
}

TEST_F(AdmissionVerdictsTest, DenialOverridesEarlierAdmissionQueries) {
    admit();
    const std::uint64_t replaced = ask(), pending = ask();
    answer(replaced, AdmissionClass::Denied);
    EXPECT_FALSE(published()) << "a signed denial is valid even after its query was replaced";
    answer(pending, AdmissionClass::Admitted);
    EXPECT_FALSE(published());
    admit();
}

TEST_F(AdmissionVerdictsTest, HostStaysTenMinutesWithoutAConclusiveAnswer) {
    admit();
    now_ += 599s;
    answer(ask(), AdmissionClass::Unsettled);
    verdicts_.sweep(hosts_, now_);
    EXPECT_TRUE(published());
    now_ += 1s;
    verdicts_.sweep(hosts_, now_);
    EXPECT_FALSE(published());

    admit();
    now_ += 600s;
    answer(ask(), AdmissionClass::Unsettled);
    EXPECT_FALSE(published());
}

TEST_F(AdmissionVerdictsTest, LateAnswerOrFullTablePublishesNoHost) {
    const std::uint64_t slow = ask();
    now_ += 8s;
    answer(slow, AdmissionClass::Admitted);
    EXPECT_FALSE(published());
    hosts_.has_room = false;
    answer(ask(), AdmissionClass::Admitted);
    EXPECT_FALSE(published());
}

TEST_F(AdmissionVerdictsTest, AdmissionIsReusableUntilItsSignedExpiry) {
    EXPECT_FALSE(verdicts_.renew(request(account_), hosts_, now_));
    admit();
    hosts_.ids.clear();
    EXPECT_TRUE(verdicts_.renew(request(account_), hosts_, now_));
    EXPECT_TRUE(published());
    EXPECT_FALSE(verdicts_.renew(request(KeyHolder(5)), hosts_, now_)) << "the account has another key";
    EXPECT_FALSE(verdicts_.take_denial(kHost, now_)) << "the trust reader must be queried";

    lifetime_ms_ = 0;
    admit();
    EXPECT_FALSE(verdicts_.renew(request(account_), hosts_, now_));
    lifetime_ms_ = 60'000;
    admit();
    answer(ask(), AdmissionClass::Denied);
    EXPECT_FALSE(verdicts_.renew(request(account_), hosts_, now_));
}

}  // namespace
}  // namespace quillomar::pop

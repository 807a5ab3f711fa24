#include "host/admission/trust_worker.h"

#include <gmock/gmock.h>

#include "base/build_info.h"
#include "base/testing/eventually.h"
#include "base/testing/http_server.h"
#include "host/trust/registration_material.h"
#include "host/trust/testing/account.h"
#include "host/trust/trust_state.h"
#include "host/trust/trusted_controllers.h"

namespace quillomar::host {
namespace {

using ::testing::HasSubstr;
using testing::Json;
using testing::KeyHolder;
using ::testing::StartsWith;
using Answer = testing::HttpServer::Answer;

/// A host, and an account service with answers that the test defines.
class TrustWorkerTest : public ::testing::Test {
 protected:
    TrustWorkerTest() {
        state_.environment.set("QUILLOMAR_HOST_ACCOUNT_ID", "owner@example.com");
        state_.environment.set("QUILLOMAR_HOST_ACCOUNT_NUMBER", "10000001");
        state_.environment.set("QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX", account_.hex());
        answers_.set({{"trust-snapshot", {.body = snapshot(5, {controller_})}},
                      {"enrollment-binding", {.body = binding()}}});
    }

    std::string snapshot(std::uint64_t epoch, const std::vector<KeyHolder>& controllers,
                         std::uint64_t issued_at_ms = base::unix_time_ms()) const {
        Json body = testing::snapshot_body(4, issued_at_ms);
        body["expires_at_ms"] = base::unix_time_ms() + 60'000;
        body["epoch"] = epoch;
        for (const auto& controller : controllers) {
            body["governance_controllers"].push_back(testing::access_entry(controller));
        }
        return testing::signed_snapshot(body, account_);
    }
    std::string binding(std::uint64_t issued_at_ms = base::unix_time_ms()) const {
        return testing::signed_binding(
            testing::binding_body(host_->device_id, host_->public_key, issued_at_ms), account_);
    }
    void answer(const std::string& document, const Answer& answer) {
        answers_.change([&](auto& answers) { answers[document] = answer; });
    }

    /// Runs sync() and returns what the worker logs.
    std::string sync() {
        ::testing::internal::CaptureStderr();
        worker_.sync();
        return ::testing::internal::GetCapturedStderr();
    }
    std::string_view issue() const { return config_issue().value_or(""); }
    std::size_t trusted() const { return current_trusted_controllers().value().size(); }

    testing::HostState state_;
    const KeyHolder account_{9}, controller_{1};
    const std::shared_ptr<const transport::DeviceIdentity> host_ =
        std::make_shared<const transport::DeviceIdentity>(load_host_identity().value());
    base::Guarded<std::map<std::string, Answer>> answers_;
    const testing::HttpServer server_{[this](const auto& request) {
        const std::string document = request.target.substr(request.target.rfind('/') + 1);
        return answers_.read([&](const auto& answers) { return answers.at(document); });
    }};
    const std::shared_ptr<const AccountService> service_ =
        std::make_shared<const AccountService>(server_.url(), "owner@example.com", host_, 10s);
    const std::shared_ptr<HostAdmission> admission_ = std::make_shared<HostAdmission>();
    TrustWorker worker_{service_, {{account_.key}, "owner@example.com", "10000001"}, admission_};
};

TEST_F(TrustWorkerTest, StoresWhatTheAccountServiceReturns) {
    EXPECT_EQ(sync(), "[trust-sync] applied newer snapshot epoch=5\n");
    EXPECT_EQ(sync(), "") << "a renewed snapshot isn't logged";
    EXPECT_EQ(issue(), "");
    EXPECT_TRUE(trust_status().verified);
    EXPECT_EQ(trusted(), 1u);

    answer("trust-snapshot", {.body = snapshot(4, {controller_})});
    EXPECT_EQ(sync(), "") << "older snapshot";
    EXPECT_EQ(trust_status().epoch, 5u);
    answer("trust-snapshot", {.body = "{}"});
    EXPECT_THAT(sync(), HasSubstr("rejected: unrecognized trust snapshot schema"));
    answer("trust-snapshot", {.status = 503});
    EXPECT_THAT(sync(), HasSubstr("backend status=503 error=- for host_id=" + host_->device_id));
    EXPECT_EQ(trusted(), 1u);

    const auto asked = server_.requests();
    EXPECT_EQ(std::ranges::count_if(asked, [](auto& r) { return r.target.ends_with("enrollment-binding"); }),
              1)
        << "a binding is cached for ten minutes";
}

TEST_F(TrustWorkerTest, DetectsTheHostsRegistrationSoon) {
    answer("trust-snapshot", {.status = 403, .body = R"({"error": "host_trust_fetch_forbidden"})"});
    ::testing::internal::CaptureStderr();
    const auto thread = TrustWorker::start(std::move(worker_), 1h);
    EXPECT_TRUE(testing::eventually("the host is refused", [&] { return issue() == "host_not_registered"; }));
    answer("trust-snapshot", {.body = snapshot(5, {controller_})});
    EXPECT_TRUE(testing::eventually("the host is enrolled", [&] { return issue().empty(); }));
    ::testing::internal::GetCapturedStderr();
}

TEST_F(TrustWorkerTest, OnlyANewSnapshotReplacesADamagedEpochFloor) {
    sync();
    state_.write("trust_snapshot_floor", "abc");
    const std::string signed_earlier = snapshot(6, {controller_}, base::unix_time_ms() - 65'000);
    const std::string older_than_the_stored_one = snapshot(4, {controller_});
    for (const std::string& replayed : {signed_earlier, older_than_the_stored_one}) {
        answer("trust-snapshot", {.body = replayed});
        EXPECT_THAT(sync(), HasSubstr("rejected: epoch floor is corrupt/unreadable; refusing v4 sync"));
        EXPECT_EQ(issue(), "trust_snapshot_floor_damaged") << "host_status.json contains the reason";
        EXPECT_EQ(trusted(), 0u);
    }

    answer("trust-snapshot", {.body = snapshot(5, {controller_})});
    EXPECT_THAT(sync(), HasSubstr("the floor is now 5"));
    EXPECT_EQ(issue(), "");
    EXPECT_EQ(trusted(), 1u);
}

TEST_F(TrustWorkerTest, FullDiskDoesntLockControllersOut) {
    const std::filesystem::path full = state_.file("host.key") / "no folder";
    state_.environment.set("QUILLOMAR_TRUSTED_CONTROLLERS_V4_SNAPSHOT_PATH", full / "snapshot");
    state_.environment.set("QUILLOMAR_HOST_ENROLLMENT_BINDING_PATH", full / "binding");
    EXPECT_THAT(sync(), HasSubstr("kept in memory"));
    EXPECT_EQ(trusted(), 1u);
    answer("trust-snapshot", {.body = snapshot(6, {controller_, KeyHolder(2)})});
    EXPECT_THAT(sync(), Not(HasSubstr("kept in memory"))) << "the warning is logged only once";
    EXPECT_EQ(trusted(), 2u);

    remove_enrollment_binding();
    EXPECT_EQ(trusted(), 0u);
}

TEST_F(TrustWorkerTest, AcceptsAnEnrollmentSignedJustNow) {
    // This binding was issued by a service whose clock is ahead.
    answer("enrollment-binding", {.body = binding(base::unix_time_ms() + 2000)});
    sync();
    EXPECT_EQ(issue(), "");
    EXPECT_EQ(trusted(), 1u);
}

TEST_F(TrustWorkerTest, HostRemovedFromTheAccountAdmitsNoController) {
    sync();
    const auto ticket = HostAdmission::begin(admission_, base::monotonic_now(),
                                             AdmissionIdentity::controller(controller_.key))
                            .value();
    answer("trust-snapshot", {.status = 403, .body = R"({"error":"host_trust_fetch_forbidden"})"});
    EXPECT_THAT(sync(), HasSubstr("THIS HOST ADMITS NO CONTROLLER: host_not_registered (host_id="));
    EXPECT_EQ(issue(), "host_not_registered");
    EXPECT_FALSE(trust_status().verified);
    EXPECT_EQ(trusted(), 0u);
    EXPECT_FALSE(admission_->is_current(ticket));
    EXPECT_THAT(sync(), Not(HasSubstr("ADMITS NO"))) << "must not be logged at every sync";

    answer("trust-snapshot", {.body = snapshot(5, {controller_})});
    answer("enrollment-binding", {.status = 404});
    EXPECT_THAT(sync(), HasSubstr("host_not_enrolled"));
    EXPECT_EQ(trusted(), 0u);
    answer("enrollment-binding", {.body = binding()});
    EXPECT_THAT(sync(), HasSubstr("enrollment verified for host_id="));
    EXPECT_EQ(trusted(), 1u);
}

TEST_F(TrustWorkerTest, RetriesSoonAfterAFailedRequest) {
    answer("trust-snapshot", {.status = 503});
    const auto thread = TrustWorker::start(std::move(worker_), 1h).value();
    const auto asked = [&] { return server_.requests().size(); };
    const Instant deadline = base::monotonic_now() + testing::kTimeout;
    while (asked() < 2 && base::monotonic_now() < deadline) std::this_thread::sleep_for(10ms);
    answer("trust-snapshot", {.body = snapshot(5, {controller_})});
    while (trusted() == 0 && base::monotonic_now() < deadline) std::this_thread::sleep_for(10ms);
    EXPECT_EQ(trusted(), 1u);
}

TEST_F(TrustWorkerTest, ControllerThatIsNoLongerTrustedLosesItsSession) {
    sync();
    const auto ticket = HostAdmission::begin(admission_, base::monotonic_now(),
                                             AdmissionIdentity::controller(controller_.key))
                            .value();
    ASSERT_TRUE(admission_->commit_admission(ticket));
    sync();
    EXPECT_TRUE(admission_->is_current(ticket));
    answer("trust-snapshot", {.status = 500});
    sync();
    EXPECT_TRUE(admission_->is_current(ticket)) << "a failed request doesn't revoke trust";
    answer("trust-snapshot", {.body = snapshot(6, {KeyHolder(2)})});
    EXPECT_THAT(sync(), HasSubstr("no longer trusts the controller of the running session"));
    EXPECT_FALSE(admission_->is_current(ticket));
}

TEST_F(TrustWorkerTest, SignsRequestsAndFallsBackToTheOldFormat) {
    answer("trust-snapshot", {.status = 401, .body = R"({"error":"invalid_host_trust_fetch_signature"})"});
    EXPECT_THAT(sync(), HasSubstr("it looks like a pre-4.1.28 API"));
    const auto requests = server_.requests();
    const auto check = [&](const testing::HttpServer::Request& request, const std::string& domain,
                           const std::string& more) {
        const Json body = Json::parse(request.body);
        const std::string preimage = domain + "\nowner@example.com\n" + host_->device_id + "\n" +
                                     body.at("timestamp_ms").dump() + "\n" +
                                     body.at("nonce").get<std::string>() + more;
        const Bytes signature = base::from_base64(body.at("signature").get<std::string>()).value();
        crypto::Signature signed_by_host;
        std::ranges::copy(signature, signed_by_host.begin());
        EXPECT_TRUE(
            crypto::default_suite().ed25519_verify(host_->public_key, bytes_of(preimage), signed_by_host));
        EXPECT_EQ(request.method, "POST");
        EXPECT_EQ(request.target, "/api/me/hosts/" + host_->device_id + "/trust-snapshot");
    };
    check(requests.at(0), "ZQ-host-trust-fetch-v2", "\n" + std::string(base::kVersion) + "\nmacos");
    check(requests.at(1), "ZQ-host-trust-fetch-v1", "");
    EXPECT_THAT(requests.at(0).body, StartsWith("{\"host_id\":\"" + host_->device_id + "\",\"account_id\":"));
}

TEST_F(TrustWorkerTest, ReturnsAdmissionMaterialForRelaysOrAReason) {
    const auto fetch = [&] { return fetch_admission_material(*service_, {account_.key}); };
    const auto material = fetch().value();
    EXPECT_EQ(material.snapshot_signer,
              canonical::canonical_pubkey_bytes(canonical::kEd25519Algorithm, account_.key));

    struct Case {
        const char* document;
        Answer answer;
        const char* code;
    };
    const std::string foreign = testing::signed_snapshot(testing::snapshot_body(4, 0), KeyHolder(8));
    const std::string old = testing::signed_snapshot(testing::snapshot_body(3, 0), account_);
    for (const Case& c :
         std::vector<Case>{{"trust-snapshot", {.status = 503}, "snapshot_http_503"},
                           {"trust-snapshot", {.status = 426}, "host_below_version_floor"},
                           {"trust-snapshot", {.body = "{}"}, "snapshot_malformed"},
                           {"trust-snapshot", {.body = old}, "snapshot_not_v4"},
                           {"trust-snapshot", {.body = foreign}, "snapshot_signer_not_pinned"},
                           {"enrollment-binding", {.status = 404}, "binding_missing"},
                           {"enrollment-binding", {.raw = "HTTP/1.1"}, "binding_network_error"}}) {
        const auto before = answers_.get();
        answer(c.document, c.answer);
        const auto blocked = fetch();
        ASSERT_FALSE(blocked) << c.code;
        EXPECT_EQ(blocked.error().code, c.code);
        answers_.set(before);
    }
}

}  // namespace
}  // namespace quillomar::host

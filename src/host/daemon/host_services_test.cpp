#include "host/daemon/host_services.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>

#include "base/files.h"
#include "base/testing/eventually.h"
#include "base/testing/loopback.h"
#include "host/trust/testing/account.h"
#include "transport/testing/keys.h"

namespace quillomar::host {
namespace {

using ::testing::HasSubstr;

struct HostServicesTest : ::testing::Test {
    testing::HostState host;
    const std::shared_ptr<HostAdmission> admission = std::make_shared<HostAdmission>();
    const EndSessionFolder folder = EndSessionFolder::for_this_host().value();
    const HostSocket listener = HostSocket::bind(testing::kLoopback).value();
    HostServices services{folder, admission, base::SocketAddress::parse("0.0.0.0:21230").value(),
                          std::make_unique<RelayLink>(without_relays(), listener)};
    Instant now = Instant() + 1h;

    HostServicesTest() { base::create_folders(folder.path().parent_path()).value(); }
    static RelayLink::Setup without_relays() {
        return {
            .host = std::make_shared<const transport::DeviceIdentity>(testing::identity_of(testing::seed(1))),
            .pops = {},
            .fetch_material = [](const std::stop_token& stop) -> RegistrationPreparation::Material {
                (void)base::sleep_until(base::monotonic_now() + 1h, stop);
                return fail(AdmissionBlockReason::diagnostic_off());
            }};
    }
    /// Returns the status file's content as soon as it differs from `before`. Two statuses of the same
    /// millisecond are equal, so it publishes further ones until then.
    std::string next_status(const std::string& before = {}) {
        for (const Instant end = base::monotonic_now() + testing::kTimeout; base::monotonic_now() < end;) {
            services.tick(now += 15s);
            std::this_thread::sleep_for(1ms);
            auto text = base::read_text_file(host_status_path().value(), 10'000);
            if (text && *text != before) return *std::move(text);
        }
        return "nothing new";
    }
};

TEST_F(HostServicesTest, PublishTheStatus) {
    const std::string text = next_status();
    EXPECT_THAT(text, HasSubstr("{\n  \"schema_version\": 1,\n  \"pid\": "));
    EXPECT_THAT(text, HasSubstr(R"("bind_addr": "0.0.0.0:21230",)"));
    EXPECT_THAT(text, HasSubstr(R"("pops": [],)"));
    EXPECT_THAT(text, HasSubstr(R"(  "registration": {
    "mode": "all_pops",
    "selected_pop": null,
    "reason": null,
    "state": "starting",
    "state_reason": null,
    "state_detail": null,
    "diagnostic_off": false
  }
})"));
    EXPECT_GT(base::read_json<HostStatus>(next_status(text)).value().written_at_ms,
              base::read_json<HostStatus>(text).value().written_at_ms);
}

TEST_F(HostServicesTest, WriteTheStatusEvery15Seconds) {
    next_status();
    std::set<std::string> written;
    for (int second = 1; second < 15; ++second) {
        services.tick(now += 1s);
        std::this_thread::sleep_for(2ms);
        written.insert(base::read_text_file(host_status_path().value(), 10'000).value());
    }
    EXPECT_LE(written.size(), 3U) << "only those that next_status() has requested";
}

TEST_F(HostServicesTest, EndTheSessionOnALocalRequest) {
    const auto answer = [&](const std::string& request) {
        now += 1s;
        services.tick(now);
        return folder.take_answer(request);
    };
    using Answer = EndSessionFolder::Answer;
    EXPECT_EQ(answer(folder.create_request().value()),
              (Answer{"none", "no session was connected; nothing ended"}));

    const AdmissionIdentity controller = AdmissionIdentity::controller({0xAB});
    auto ticket = HostAdmission::begin(admission, now, controller).value();
    ASSERT_TRUE(admission->commit_admission(ticket));
    const std::string request = folder.create_request().value();
    EXPECT_FALSE(answer(request));
    EXPECT_FALSE(admission->is_current(ticket));
    const std::string detail = "ended the session of controller key ab" + std::string(62, '0') +
                               "; that controller is refused for 10 minutes";
    now += 1s;
    EXPECT_EQ(answer(request), (Answer{"ending", detail + " (session teardown not confirmed yet)"}));

    auto guest = HostAdmission::begin(admission, now, AdmissionIdentity::password()).value();
    ASSERT_TRUE(admission->commit_admission(guest));
    const std::string second = folder.create_request().value();
    EXPECT_FALSE(answer(second));
    (void)AdmissionTicket(std::move(guest));
    EXPECT_EQ(answer(second),
              (Answer{"ended",
                      "ended the password / one-time-code session; ALL password and one-time-code "
                      "connections are refused for 10 minutes"}));
}

}  // namespace
}  // namespace quillomar::host

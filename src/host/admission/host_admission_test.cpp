#include "host/admission/host_admission.h"

#include <gtest/gtest.h>

namespace quillomar::host {
namespace {

using enum AdmissionRefusal;

const AdmissionIdentity kAnn = AdmissionIdentity::controller({1});
const AdmissionIdentity kBen = AdmissionIdentity::controller({2});
const AdmissionIdentity kPassword = AdmissionIdentity::password();

class HostAdmissionTest : public ::testing::Test {
 protected:
    std::expected<AdmissionTicket, AdmissionRefusal> begin(const AdmissionIdentity& identity,
                                                           Duration after = 0s) {
        return HostAdmission::begin(admission, start + after, identity);
    }
    std::string verdict(const AdmissionIdentity& identity, Duration after = 0s) {
        auto ticket = begin(identity, after);
        return ticket ? "admitted" : base::debug(ticket.error());
    }

    std::shared_ptr<HostAdmission> admission = std::make_shared<HostAdmission>();
    Instant start = Instant() + 1h;
};

TEST_F(HostAdmissionTest, AdmitsOneControllerUntilItsWorkerEnds) {
    {
        auto ann = begin(kAnn).value();
        EXPECT_TRUE(admission->commit_admission(ann));
        EXPECT_EQ(verdict(kBen, 1h), "Busy");
        EXPECT_EQ(verdict(kPassword, 1h), "Busy");
        EXPECT_EQ(admission->blocking_admission(start + 1h)->identity, kAnn);
        EXPECT_FALSE(admission->idle(start + 1h));
    }
    EXPECT_FALSE(admission->blocking_admission(start));
    EXPECT_TRUE(admission->idle(start));
    EXPECT_EQ(verdict(kBen), "admitted");
}

TEST_F(HostAdmissionTest, ReconnectingControllerReplacesItsOldAdmission) {
    std::optional<AdmissionTicket> first = begin(kAnn).value();
    EXPECT_TRUE(admission->commit_admission(*first));
    auto second = begin(kAnn, 1s).value();
    EXPECT_FALSE(admission->is_current(*first));
    EXPECT_FALSE(admission->commit_admission(*first));
    AdmissionId first_id = first->id();
    EXPECT_TRUE(admission->is_live(first_id));
    first.reset();
    EXPECT_FALSE(admission->is_live(first_id));
    EXPECT_TRUE(admission->is_current(second)) << "the end of the old worker doesn't affect the new one";
}

TEST_F(HostAdmissionTest, UnauthorizedAdmissionExpiresAfter15Seconds) {
    auto ann = begin(kAnn).value();
    EXPECT_EQ(verdict(kBen, 14'999ms), "Busy");
    EXPECT_TRUE(admission->blocking_admission(start + 14'999ms));
    EXPECT_FALSE(admission->blocking_admission(start + 15s));
    EXPECT_EQ(verdict(kBen, 15s), "admitted");
    EXPECT_FALSE(admission->commit_admission(ann));
}

TEST_F(HostAdmissionTest, TrustedControllerReplacesASilentOne) {
    auto ann = begin(kAnn).value();
    EXPECT_TRUE(admission->commit_admission(ann));
    EXPECT_EQ(verdict(kBen, 10s), "Busy") << "its session is still being set up";
    admission->record_activity(ann, start + 10s);
    EXPECT_EQ(verdict(kBen, 14'999ms), "Busy");
    EXPECT_EQ(verdict(kPassword, 15s), "Busy");
    EXPECT_TRUE(admission->is_current(ann));
    auto ben = begin(kBen, 15s).value();
    EXPECT_FALSE(admission->is_current(ann));
    admission->record_activity(ann, start + 16s);
    EXPECT_TRUE(admission->is_current(ben));
}

TEST_F(HostAdmissionTest, ControllerWithoutPasswordDoesntBlockOthers) {
    auto unknown_peer = begin(kPassword).value();
    auto guest = begin(kPassword, 1s).value();
    EXPECT_FALSE(admission->blocking_admission(start + 1s));
    EXPECT_EQ(verdict(kAnn, 1s), "admitted");

    EXPECT_TRUE(admission->commit_admission(guest));
    EXPECT_TRUE(admission->is_current(guest));
    EXPECT_FALSE(admission->commit_admission(unknown_peer)) << "the right password, but too late";
    EXPECT_TRUE(admission->is_current(guest));
    EXPECT_EQ(verdict(kAnn, 1h), "Busy");
    EXPECT_EQ(verdict(kPassword, 1h), "Busy");
}

TEST_F(HostAdmissionTest, LocallyEndedControllerIsRefusedFor10Minutes) {
    EXPECT_FALSE(admission->refuse_ended_admission(start));
    auto ann = begin(kAnn).value();
    EXPECT_EQ(admission->refuse_ended_admission(start)->id, ann.id());
    EXPECT_FALSE(admission->is_current(ann));
    EXPECT_EQ(verdict(kAnn, 599s), "LocallyEnded");
    EXPECT_EQ(verdict(kBen, 1s), "admitted");
    EXPECT_EQ(verdict(kPassword, 1s), "admitted");
    EXPECT_FALSE(admission->idle(start + 599s));
    EXPECT_TRUE(admission->idle(start + 600s));
    EXPECT_EQ(verdict(kAnn, 600s), "admitted");

    auto guest = begin(kPassword, 600s).value();
    auto waiting = begin(kPassword, 600s).value();
    EXPECT_TRUE(admission->commit_admission(guest));
    admission->refuse_ended_admission(start + 600s);
    EXPECT_FALSE(admission->commit_admission(waiting));
    EXPECT_EQ(verdict(kPassword, 601s), "LocallyEnded");
    EXPECT_EQ(verdict(kAnn, 601s), "admitted");
}

TEST_F(HostAdmissionTest, DiagnosticModeRefusesEveryone) {
    admission = std::make_shared<HostAdmission>(true);
    EXPECT_EQ(verdict(kAnn), "DiagnosticModeRefusesAll");
}

}  // namespace
}  // namespace quillomar::host

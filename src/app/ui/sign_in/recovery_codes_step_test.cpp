#include "app/ui/sign_in/recovery_codes_step.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "app/core/sign_in/pending_enrolment.h"
#include "app/ui/testing/test_window.h"
#include "base/clock.h"

namespace quillomar::app::testing {
namespace {

/// Recovery codes that an earlier sign-in has left on this computer.
struct RecoveryCodesStepTest : ::testing::Test {
    ~RecoveryCodesStepTest() override { EXPECT_TRUE(clear_pending_enrolment()); }

    void open(std::chrono::minutes age, std::optional<double> uptime_at_save = {}) {
        EXPECT_TRUE(save_pending_enrolment(
            {.api_base_url = "https://example.com",
             .ack_token = "ack",
             .recovery_codes = {"QHXC-TRLM-BAZD", "KPWN-EJSV-HGYT", "MZRA-CDFQ-XUKB", "VTYH-NWGE-LPSJ",
                                "BDKU-QFXR-ACMZ", "SJLP-GENW-HYTV", "XRBK-ZMCA-UDQF", "EWNG-TVYH-PJLS",
                                "CAMZ-KUBD-RXFQ", "HYTV-SPLJ-NGEW"},
             .created_at = base::utc_now() - age,
             .uptime_at_save = uptime_at_save}));
        test.app.navigator.show(Page::SignIn);
        test.process_pending_events();
    }

    TestWindow test{{1280, 900}};
};

TEST_F(RecoveryCodesStepTest, BackButtonIsDisabled) {
    open(5min);
    EXPECT_FALSE(test.find("account-back-button")->isEnabled());
    EXPECT_FALSE(test.find("login-close-button")->isEnabled());
    test.click("login-recovery-codes-copy-button");
    EXPECT_TRUE(copied_text().startsWith("QHXC-TRLM-BAZD\nKPWN-"));
    EXPECT_EQ(test.app.navigator.notice()->text.to_string(), "Recovery codes copied");
    test.app.navigator.dismiss_notice();
    test.click("login-recovery-codes-continue-button");
    EXPECT_TRUE(test.find<Label>("login-error")->text().startsWith("That code does not match."));
    test.save_screenshots("recovery-codes");

    test.click("login-recovery-codes-later-button");
    EXPECT_TRUE(test.find("account-back-button")->isEnabled());
    test.find("password-field");
    test.app.navigator.show(Page::Connect);
    test.process_pending_events();
    test.app.navigator.show(Page::SignIn);
    test.find("login-recovery-codes-title");
}

TEST_F(RecoveryCodesStepTest, CanBeDismissedAfterTheConfirmationPeriod) {
    open(12min);
    EXPECT_FALSE(test.shows("recovery-code-field"));
    EXPECT_TRUE(test.find<Label>("login-error")->text().startsWith("The confirmation window has expired."));
    test.save_screenshots("recovery-codes-late");
    test.click("login-recovery-codes-rescue-button");
    test.find("password-field");
    EXPECT_FALSE(std::filesystem::exists(pending_enrolment_file()));
}

}  // namespace
}  // namespace quillomar::app::testing

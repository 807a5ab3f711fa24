#include "app/core/home/update_offer.h"

#include <gtest/gtest.h>

#include "app/core/account/account_session_manager.h"
#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"
#include "platform/deployment.h"

namespace quillomar::app::testing {
namespace {

const std::string kOrigin(platform::kAccountOrigin);

bridge::UpdateCheckResult newer(const std::string& status) {
    return {.status = status,
            .latest_version = "4.2.0",
            .download_url = kOrigin + "/downloads/Quillomar-v4.2.0-macos-arm64.dmg",
            .release_notes_url = kOrigin + "/download",
            .current_version = "4.1.36"};
}

struct UpdateOfferTest : ::testing::Test {
    UpdateOfferTest() {
        set_language(Language::English);
        library.answer_always<call::account_save_session>({});
        result(account.set_account_session({.base_url = kOrigin}, result(account.begin_sign_in())));
    }
    /// Runs a check with this result, and returns the dialog that it opens.
    const std::optional<RequiredUpdate::Prompt>& check(const bridge::UpdateCheckResult& outcome) {
        library.answer<call::account_check_for_update>(outcome);
        check_for_update_on_start(library, account);
        QCoreApplication::processEvents();
        return account.required_update.prompt();
    }

    FakeLibrary library;
    AccountSessionManager account{library};
};

TEST_F(UpdateOfferTest, OffersNewerOfficialVersions) {
    EXPECT_FALSE(check({.status = "up_to_date"}));
    EXPECT_FALSE(check({.status = "unknown"}));
    auto foreign = newer("update_available");
    foreign.download_url.reset();
    EXPECT_FALSE(check(foreign));

    const auto& prompt = check(newer("update_available"));
    ASSERT_TRUE(prompt);
    EXPECT_FALSE(prompt->required);
    EXPECT_EQ(update_message(*prompt).to_string(), "You are on 4.1.36; the latest version is 4.2.0.");
    const auto link = choose_update_download_link(prompt->result);
    EXPECT_EQ(link.url.toStdString(), kOrigin + "/download") << "a macOS disk image can't be used here";
    EXPECT_TRUE(link.verified);
    auto for_this_system = newer("update_available");
    for_this_system.download_url = kOrigin + "/downloads/Quillomar-v4.2.0-linux-x64.deb";
    EXPECT_EQ(choose_update_download_link(for_this_system).url.toStdString(), for_this_system.download_url);
}

TEST_F(UpdateOfferTest, RequiresAnUpdateBelowTheMinimumVersion) {
    const auto& prompt = check(newer("below_minimum"));
    ASSERT_TRUE(prompt);
    EXPECT_TRUE(prompt->required);
    EXPECT_EQ(update_message(*prompt).to_string(),
              "Version 4.1.36 is no longer supported. Upgrade to 4.2.0 to continue.");
}

TEST_F(UpdateOfferTest, RepeatsADismissedOfferOnlyIfRequired) {
    EXPECT_TRUE(check(newer("update_available")));
    account.required_update.close();
    EXPECT_FALSE(check(newer("update_available")));
    EXPECT_TRUE(check(newer("below_minimum")));
}

TEST_F(UpdateOfferTest, OffersNothingAfterASignOut) {
    check_for_update_on_start(library, account);
    account.local_sign_out();
    library.answer<call::account_check_for_update>(newer("below_minimum"));
    QCoreApplication::processEvents();
    EXPECT_FALSE(account.required_update.prompt());
}

TEST_F(UpdateOfferTest, FallsBackToTheDownloadPage) {
    const RequiredUpdate::Prompt prompt;
    EXPECT_TRUE(update_message(prompt).to_string().startsWith("This client version is no longer supported"));
    auto link = choose_update_download_link(prompt.result);
    EXPECT_EQ(link.url.toStdString(), kOrigin + "/download");
    EXPECT_FALSE(link.verified);

    auto without_file = newer("below_minimum");
    without_file.download_url.reset();
    link = choose_update_download_link(without_file);
    EXPECT_EQ(link.url.toStdString(), kOrigin + "/download");
    EXPECT_TRUE(link.verified);
}

}  // namespace
}  // namespace quillomar::app::testing

/*
 * Signs in through the app's windows with a password and a one-time code, and checks that a home
 * control appears. SetUp builds the surroundings step by step: network, environment, account
 * service, window manager and, last, the app, which depends on the rest. The optional members put
 * off each start until then.
 */
#include <gtest/gtest.h>

#include "account_service.h"
#include "base/testing/temporary_folder.h"
#include "own_network.h"
#include "person.h"
#include "platform/testing/virtual_display.h"

namespace quillomar::e2e {
namespace {

constexpr const char* kAda = "ada@example.com";
constexpr const char* kPassword = "correct horse";

/// A desktop with a window manager and the app, in a network of its own with the account service.
class DayTest : public ::testing::Test {
 protected:
    void SetUp() override {
        // A skip in SetUp also skips the test body, which can therefore use person_ without
        // checking it.
        if (!Network::available()) GTEST_SKIP() << "takes a network of its own, which only root can make";
        network_.emplace(std::vector<std::string>{});
        environment_.set("HOME", home_.path());
        environment_.set("LANG", "en_US.UTF-8");
        environment_.set("DBUS_SESSION_BUS_ADDRESS", "disabled:");
        service_.emplace(21280);
        service_->add_person_with_totp(kAda, kPassword);
        window_manager_.emplace(std::vector<std::string>{"openbox"});
        person_.emplace();
    }

    std::optional<OwnNetwork> network_;
    testing::ScopedEnvironment environment_;
    const testing::TemporaryFolder home_;
    testing::VirtualDisplay display_{"1600x1000x24"};
    std::optional<testing::AccountService> service_;
    std::optional<Program> window_manager_;
    std::optional<Person> person_;
};

TEST_F(DayTest, APersonSignsIn) {
    Person& ada = *person_;
    ASSERT_TRUE(ada.click("connect-sign-in*")) << ada.app().transcript();
    ASSERT_TRUE(ada.fill("email-field", kAda));
    ASSERT_TRUE(ada.fill("password-field", kPassword));
    ada.take_picture("1-password");
    ada.press("Return");
    ASSERT_TRUE(ada.see("mfa-code-field"));
    // The code is typed without a click, so the test relies on the code field having the focus
    // once it is visible. The account service supplies the code that belongs to this person.
    ada.type(service_->code(kAda));
    ada.take_picture("2-code");
    ada.press("Return");
    EXPECT_TRUE(ada.see("home-*")) << ada.app().transcript();
    ada.take_picture("3-home");
}

}  // namespace
}  // namespace quillomar::e2e

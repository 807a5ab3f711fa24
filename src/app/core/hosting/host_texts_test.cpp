#include "app/core/hosting/host_texts.h"

#include <gmock/gmock.h>

namespace quillomar::app::testing {
namespace {

using namespace std::chrono_literals;

TEST(HostTextsTest, CountsMissingPermissions) {
    const auto state = [](bool screen, bool input, bool probed = true) {
        const HostPermissionProbe probe{screen, input, probed};
        return std::pair(host_perms_state_of(probe), missing_permissions(probe));
    };
    EXPECT_EQ(state(true, true), std::pair(HostPermsState::Ready, 0));
    EXPECT_EQ(state(false, true), std::pair(HostPermsState::Missing, 1));
    EXPECT_EQ(state(true, false), std::pair(HostPermsState::Missing, 2));
    EXPECT_EQ(state(false, false), std::pair(HostPermsState::Missing, 3));
    EXPECT_EQ(state(false, false, false), std::pair(HostPermsState::Unknown, 0));
    EXPECT_EQ(host_perms_state_of({}), HostPermsState::Unknown);
}

TEST(HostTextsTest, ExplainsHowTheDesktopRestrictsRemoteControl) {
    const auto note = [](const HostPermissionProbe& probe) {
        return desktop_note(probe).to_string().toStdString();
    };
    set_language(Language::English);
    const HostPermissionProbe unknown;
    HostPermissionProbe x11{.screen_granted = true, .probed = true, .x11_offered = true};
    EXPECT_EQ(note(unknown), "");
    EXPECT_EQ(note(x11), "");
    x11.locks_with_login_screen = true;
    EXPECT_THAT(note(x11), ::testing::HasSubstr("replace the package light-locker"));

    HostPermissionProbe gnome{.screen_granted = true, .probed = true, .wayland = true};
    const std::string locked =
        "While this computer's screen is locked, it can't be controlled. To reach it at any time, turn off the "
        "automatic screen lock in GNOME's settings.";
    EXPECT_EQ(note(gnome), locked);
    gnome.x11_offered = true;
    EXPECT_EQ(note(gnome), locked + " You can also select an X11 (Xorg) session on the login screen.");

    HostPermissionProbe other_wayland{.probed = true};
    EXPECT_THAT(note(other_wayland), ::testing::EndsWith("Use GNOME or an X11 desktop instead."));
    other_wayland.x11_offered = true;
    EXPECT_THAT(note(other_wayland),
                ::testing::HasSubstr("select an X11 (Xorg) session on the login screen"));
}

TEST(HostTextsTest, DetectsAStaleHeartbeat) {
    HostRuntimeStatus status;
    status.written_at_ms = 100'000;
    EXPECT_FALSE(is_heartbeat_stale(status, 160'000));
    EXPECT_TRUE(is_heartbeat_stale(status, 160'001));
    EXPECT_FALSE(is_heartbeat_stale(status, 95'000));
    EXPECT_TRUE(is_heartbeat_stale(status, 94'999));
}

TEST(HostTextsTest, FormatsTimesAndIds) {
    EXPECT_EQ(format_uptime(3'725'000ms), "1h 2m");
    EXPECT_EQ(format_uptime(125'000ms), "2m 5s");
    EXPECT_EQ(short_technical_id(""), "—");
    EXPECT_EQ(short_technical_id("0123456789abcdef"), "0123456789abcdef");
    EXPECT_EQ(short_technical_id("c04f9a1722222222222222222222 3be2"), "c04f9a17…3be2");
    EXPECT_EQ(group_access_id("384 19207"), (QStringList{"384", "192", "07"}));
}

TEST(HostTextsTest, DescribesRegistrationErrors) {
    set_language(Language::English);
    EXPECT_EQ(host_registration_error_text("totp_locked").to_string(),
              "Too many wrong codes. Verification is locked for a while; try again later.");
    EXPECT_THAT(host_registration_error_text("ownership_conflict").to_string().toStdString(),
                ::testing::StartsWith("This computer belongs to another account."));
    EXPECT_EQ(host_registration_error_text("http_503").to_string(),
              "Could not add this computer: The account service couldn't do that. Please try again later.");
    EXPECT_TRUE(host_registration_error_text("host_enrollment_delivery_rejected")
                    .to_string()
                    .contains("(host_enrollment_delivery_rejected)"));
}

}  // namespace
}  // namespace quillomar::app::testing

/*
 * Lets a simulated user go through whole sessions with the app: sign in, get permission, control
 * other computers, lose the connection, and share their own computer. The fixture starts everybody
 * involved: an account service, a relay, two hosts with desktops of their own, and the app on a
 * third desktop. The tests act by mouse and keyboard, and check the effect on the other side, in
 * test windows, clipboards and the output of hosts. The helpers build on each other: sign_in,
 * get_permission, connect_to_studio. A failed ASSERT leaves only the helper, so callers wrap them
 * in ASSERT_NO_FATAL_FAILURE.
 */
#include <gmock/gmock.h>

#include <iostream>
#include <sstream>

#include "account_service.h"
#include "base/environment.h"
#include "base/files.h"
#include "base/stored_file.h"
#include "base/testing/eventually.h"
#include "base/testing/temporary_folder.h"
#include "platform/clipboard.h"
#include "platform/linux/x_display_modes.h"
#include "platform/linux/x_screens.h"
#include "platform/testing/display_mode.h"
#include "platform/testing/test_window.h"
#include "platform/testing/virtual_display.h"
#include "reader.h"
#include "scoped_network_namespace.h"
#include "simulated_user.h"
#include "transport/identity.h"
#include "transport/relay_directory.h"

namespace quillomar::e2e {
namespace {

using ::testing::IsEmpty;
using ::testing::IsSupersetOf;

constexpr const char* kAda = "ada@example.com";
constexpr const char* kBob = "bob@example.com";
constexpr const char* kPassword = "correct horse";

// Keeps what stands before the colon, without the port. SetUp gives these addresses to the
// isolated network, so that start_relay can listen on the first of them.
std::vector<std::string> relay_addresses() {
    std::vector<std::string> addresses;
    const auto directory = transport::builtin_directory();
    addresses.reserve(directory.entries.size());
    for (const auto& relay : directory.entries)
        addresses.push_back(relay.udp_addr_literal.substr(0, relay.udp_addr_literal.find(':')));
    return addresses;
}

/// Another computer of the account: a desktop with one window, and a host that shares it.
class Computer {
 public:
    // The number keeps the ports of the computers apart: 1 gives 21301. Members are initialized in
    // the order of their declaration, so display_ exists before desktop_ reads DISPLAY.
    Computer(testing::AccountService& account, const std::string& name, int number)
        : address_("127.0.0.1:" + std::to_string(21300 + number)),
          desktop_(base::environment("DISPLAY").value()) {
        environment_["HOME"] = home_.path();
        environment_["QUILLOMAR_TRUST_SYNC_INTERVAL_MS"] = "10000";
        // The key is made before the host starts, because the account must know its public half.
        // The host finds the file through HOME.
        const auto key = transport::DeviceIdentity::load_or_generate(home_ / ".quillomar/host.key").value();
        environment_.merge(account.add_host(kAda, key.public_key, name));
        host_id = key.device_id;
        // The names of the cards begin alike, so the computer's name after the bar picks the right
        // one.
        card = "device-card-*|" + name;
        start_host();
    }

    /// Restarts the host, and lets this controller read the folder.
    void share(const std::filesystem::path& folder, const std::string& controller) {
        // Both variables stay in environment_, so the folder is still shared after a later
        // start_host().
        environment_["QUILLOMAR_FILE_ROOT"] = "shared=" + folder.string();
        environment_["QUILLOMAR_FILE_CONTROLLERS"] = controller;
        // The old host must end first, because the new one runs with the same address.
        host_.reset();
        start_host();
        // The new process has its own transcript, so the registration of the old one doesn't
        // count.
        EXPECT_TRUE(can_be_found());
    }
    void start_host() {
        // The host inherits these variables when it starts. They are set only for this moment,
        // because the test process also starts the app, which needs other values for DISPLAY and
        // HOME.
        testing::ScopedEnvironment environment;
        environment.set("DISPLAY", desktop_);
        for (const auto& [variable, value] : environment_) environment.set(variable, value);
        host_.emplace(std::vector<std::string>{HOST_PROGRAM, "run", address_, "--real"});
    }
    /// Waits until the host is registered at the relay.
    ::testing::AssertionResult can_be_found() const {
        return testing::eventually(card, [&] { return host_->transcript().contains("sg: rendezvous_ok"); });
    }
    Program& host() { return *host_; }
    /// Ends the remote session, as the computer's local user can do at any time.
    void end_session() {
        testing::ScopedEnvironment environment;
        // The same HOME as the host's, so that the command concerns this computer and not the
        // other one.
        environment.set("HOME", home_.path());
        Program command({HOST_PROGRAM, "end-session"});
        EXPECT_TRUE(command.line_with("ended")) << command.transcript();
    }
    /// Restarts the X server, as when its user logs out and in again.
    void restart_desktop() {
        testing::ScopedEnvironment environment;
        environment.set("DISPLAY", desktop_);  // end() removes the variable, which must come back
        display_.end();
        std::this_thread::sleep_for(3s);
        // The new server gets the old display number, because the host was started with it and
        // looks for its desktop there. With -noreset, the server keeps its state when the last
        // client leaves.
        next_display_.emplace(
            std::vector<std::string>{"Xvfb", desktop_, "-screen", "0", "1280x800x24", "-noreset"});
    }
    testing::TestWindow& window() { return window_; }
    const std::string& desktop() const { return desktop_; }

    std::string host_id;
    std::string card;  ///< name of its card in the app's device list

 private:
    // The order of the members matters. The display comes first, because desktop_ and window_
    // depend on the DISPLAY that it sets. The host comes last, so that it ends before the desktop
    // and the home folder that it uses.
    testing::VirtualDisplay display_{"1280x800x24"};
    std::optional<Program> next_display_;
    const testing::TemporaryFolder home_;
    const std::string address_, desktop_;
    std::map<std::string, std::string> environment_;
    testing::TestWindow window_{1280, 800};
    std::optional<Program> host_;
};

std::unique_ptr<platform::Clipboard> clipboard_of(const std::string& desktop) {
    testing::ScopedEnvironment environment;
    // DISPLAY decides which desktop's clipboard is opened, and has to name the other desktop only
    // during this call.
    environment.set("DISPLAY", desktop);
    return platform::open_clipboard().value();
}

::testing::AssertionResult eventually_contains(platform::Clipboard& clipboard, const std::string& text) {
    return testing::eventually(text + " on the clipboard", [&] { return clipboard.text() == text; });
}

/// Runs the app on a desktop with a window manager, in an isolated network with an account service, a relay
/// and other computers. At the end, checks that the user could read all texts that the app has shown.
class UserJourneyTest : public ::testing::Test {
 protected:
    // The reader decides the language of the app, the expected texts, and which texts TearDown
    // objects to. Tests without a parameter run in English.
    explicit UserJourneyTest(Reader reader = Reader::English) : reader_(reader) {}

    void SetUp() override {
        if (!Network::available()) GTEST_SKIP() << "needs a network namespace, which only root can create";
        network_.emplace(relay_addresses());
        // LANGUAGE and LC_ALL take precedence over LANG, so the values of the machine must not
        // remain.
        environment_.set("LANGUAGE", "");
        environment_.set("LC_ALL", "");
        environment_.set("LANG", localized("en_US.UTF-8", "zh_TW.UTF-8"));
        environment_.set("DBUS_SESSION_BUS_ADDRESS", "disabled:");
        // The account service and the relay come before the computers, which are added to the
        // account and register at the relay as soon as they start.
        account_.emplace(21280);
        account_->add_user_with_totp(kAda, kPassword);
        start_relay();
        studio_.emplace(*account_, "Studio", 1);
        office_.emplace(*account_, "Office", 2);

        // The app's desktop is created after those of the computers, so that DISPLAY names it from
        // here on. The window manager, the app and the tests rely on that.
        display_.emplace("1600x1000x24");
        environment_.set("HOME", home_.path());
        std::filesystem::create_directory(home_ / "Downloads");
        for (const auto& [name, value] : testing::AccountService::app_settings())
            environment_.set(name, value);
        window_manager_.emplace(std::vector<std::string>{"openbox"});
        SimulatedUser::wait_for_window_manager();
        user_.emplace(APP_PROGRAM);
        // The hosts register in the background while the desktop and the app start, so waiting for
        // them comes last.
        for (const Computer* computer : {&*studio_, &*office_}) EXPECT_TRUE(computer->can_be_found());
    }

    void TearDown() override {
        // TearDown also runs after a skip in SetUp, and then there is no app to ask.
        if (!user_) return;
        const auto texts = user_->texts();
        // Gives the next check its meaning, because an empty list would pass it without any text
        // having been read.
        EXPECT_GT(texts.size(), 50U);
        EXPECT_THAT(unreadable(texts, reader_), IsEmpty());
        // The rest helps to find the cause of a failure, including one in the two checks above.
        if (!HasFailure()) return;
        save_screenshot("failed");
        std::istringstream output(user_->app().transcript());
        // Leaves out the replies to lookups, which fill the transcript because the simulated user
        // asks again every 50 ms.
        for (std::string line; std::getline(output, line);)
            if (!line.starts_with("seen ")) std::cerr << line << "\n";
        for (const auto& entry : std::filesystem::directory_iterator(home_ / "Library/Logs/Quillomar"))
            std::cerr << base::read_text_file(entry.path(), 1 << 20).value_or("");
        for (std::optional<Computer>* computer : {&studio_, &office_})
            std::cerr << (*computer)->host().transcript();
    }

    std::string localized(const char* english, const char* traditional) const {
        return reader_ == Reader::English ? english : traditional;
    }
    void save_screenshot(const std::string& name) const {
        // The same steps run in both languages, so the prefix keeps their pictures apart:
        // "02-home" and "zh-Hant-02-home".
        user_->save_screenshot(localized("", "zh-Hant-") + name);
    }

    void start_relay() {
        // Takes the place of the first relay in the built-in directory, with its address, its
        // region and the key file of that region. The isolated network has this address, so
        // clients that use the directory end up here.
        const auto relay = transport::builtin_directory().entries.front();
        testing::ScopedEnvironment environment;
        const auto key =
            base::read_text_file(std::string(RELAY_KEYS) + "/" + relay.region + ".key", 64).value();
        environment.set("QUILLOMAR_POP_WIRE_MODE", "legacy");
        environment.set("QUILLOMAR_POP_ECHO_SECRET_HEX", key);
        environment.set("QUILLOMAR_POP_RENDEZVOUS_COOKIE_KEY_HEX", std::string(64, '7'));
        environment.set("QUILLOMAR_ENABLE_TCP_RELAY", "1");
        environment.set("QUILLOMAR_POP_ADVERTISE_RELAY_TCP", relay.udp_addr_literal);
        relay_.emplace(std::vector<std::string>{RELAY_PROGRAM, "serve", relay.udp_addr_literal, "--region",
                                                relay.region, "--advertise-relay", relay.udp_addr_literal,
                                                "--allow-non-federation"});
        // Returns once the relay listens, because the computers that SetUp starts next register
        // there.
        EXPECT_TRUE(relay_->line_with("NAT probe listening"));
    }

    void sign_in() {
        SimulatedUser& ada = *user_;
        ASSERT_TRUE(ada.see("account-pill")) << ada.visible_controls();
        save_screenshot("00-connect");
        ASSERT_TRUE(ada.click("account-pill"));
        ASSERT_NO_FATAL_FAILURE(enter_login(kAda));
        ASSERT_TRUE(ada.see("device-card-*")) << ada.visible_controls();
        save_screenshot("02-home");
    }
    // Needs the page with the email field, and ends on the home page. Return is pressed in the
    // password field, which was filled last.
    void enter_login(const std::string& email) {
        ASSERT_TRUE(user_->fill("email-field", email));
        ASSERT_TRUE(user_->fill("password-field", kPassword));
        save_screenshot("01-password");
        user_->press("Return");
        ASSERT_TRUE(user_->see("mfa-code-field"));
        // Typed without a click, because the code field has the focus when it appears.
        user_->type(account_->code(email));
        user_->press("Return");
        ASSERT_TRUE(user_->see("home-target")) << user_->visible_controls();
    }
    void sign_out() {
        // The same control leads to the sign-in page when nobody is signed in, and to a dialog
        // with the account when somebody is.
        ASSERT_TRUE(user_->click("account-pill")) << user_->visible_controls();
        ASSERT_TRUE(user_->click("dialog-primary")) << user_->visible_controls();
        // Both steps have a button named dialog-primary. The text makes sure that the second one
        // is meant, and not the first one, which may still be visible.
        const std::string confirm = "dialog-primary|Sign out everywhere";
        ASSERT_TRUE(user_->see(confirm)) << user_->visible_controls();
        user_->wait(1s);  // a confirmation within the first moments is ignored
        ASSERT_TRUE(user_->click(confirm)) << user_->visible_controls();
        ASSERT_TRUE(user_->see("email-field")) << user_->visible_controls();
    }

    /// Maximizes the window with a double click on its title bar, whose distance from the first button is
    /// known. Returns the button's new position.
    std::optional<Seen> maximize() {
        constexpr int kTitleBar = 87;
        const auto before = user_->see("rail-home");
        if (!before) return std::nullopt;
        // The title bar belongs to the window manager, so the app can't tell its position. The
        // clicks go 300 pixels to the right of the button's left edge and 87 above its top.
        for (int click = 0; click < 2; ++click) user_->click_at(before->x + 300, before->y - kTitleBar);
        std::optional<Seen> after;
        // A maximized window begins at the left edge of the screen, so the button must have moved
        // to the left.
        const auto has_moved = [&] { return (after = user_->see("rail-home")) && after->x < before->x; };
        if (!testing::eventually("the maximized window", has_moved)) return std::nullopt;
        user_->wait(500ms);  // the window may move once more
        return user_->see("rail-home");
    }

    /// Requests permission for this device, and approves the request with a code as the account's owner.
    void get_permission() {
        SimulatedUser& ada = *user_;
        ASSERT_TRUE(ada.click("rail-trust-center"));
        // The key comes first, because the request asks for permission for this key.
        ASSERT_TRUE(ada.click("trust-generate-key")) << ada.visible_controls();
        ASSERT_TRUE(ada.click("trust-grant-request")) << ada.visible_controls();
        ASSERT_TRUE(ada.fill("trust-approval-code", account_->code(kAda))) << ada.visible_controls();
        save_screenshot("03-trust-center");
        ASSERT_TRUE(ada.click("trust-approve"));
        // Waits for the result before leaving the page, so that the approval has arrived when the
        // test goes on.
        ASSERT_TRUE(ada.see("trust-approval-status")) << ada.visible_controls();
        save_screenshot("04-approved");
        ASSERT_TRUE(ada.click("trust-back"));
    }

    /// The host receives the permission within ten seconds. Until then it rejects the app, which tries again.
    void connect_to_studio() {
        SimulatedUser& ada = *user_;
        ASSERT_TRUE(ada.click(studio_->card)) << ada.visible_controls();
        ada.wait(2s);
        save_screenshot("05-connecting");
        // The default timeout of 60 s leaves room for several of the host's updates, which
        // Computer sets to 10,000 ms.
        ASSERT_TRUE(ada.shows_text("session-link-strip", localized("Connected", "已連線")))
            << ada.visible_controls();
        ada.wait(1s);  // until the window fills the screen
        // Taken only after the window has its final size, because tests use this position to draw
        // in the picture.
        picture_ = ada.see("remote-video");
        ASSERT_TRUE(picture_) << ada.visible_controls();
        save_screenshot("06-picture");
        ada.type("Hello, studio!");
        // The text has 14 characters. The window keeps what was typed, so a later check must
        // include this text.
        EXPECT_EQ(studio_->window().typed(14), "Hello, studio!");
    }

    /// Opens the toolbar first if necessary, because it hides when the pointer has left it.
    ::testing::AssertionResult press_in_toolbar(const std::string& name) {
        // A timeout of 0s still looks once, so an open toolbar is used at once. Otherwise
        // toolbar-show opens it, and the button gets 2 s to appear. The whole attempt is repeated,
        // because the toolbar may hide again in between.
        return testing::eventually(name, [&] {
            return user_->click(name, 0s) || (user_->click("toolbar-show", 0s) && user_->click(name, 2s));
        });
    }

    // The members are destroyed from the last to the first: the app ends before its window manager
    // and display, then the computers, the relay and the account service, and the network goes
    // after all of them.
    const Reader reader_;
    std::optional<ScopedNetworkNamespace> network_;
    testing::ScopedEnvironment environment_;
    const testing::TemporaryFolder home_;
    std::optional<testing::AccountService> account_;
    std::optional<Program> relay_;
    std::optional<Computer> studio_, office_;
    std::optional<testing::VirtualDisplay> display_;
    std::optional<Program> window_manager_;
    std::optional<SimulatedUser> user_;
    std::optional<Seen> picture_;  // position of the studio's picture
};

/// The first use of the app, in several languages.
class FirstRunTest : public UserJourneyTest, public ::testing::WithParamInterface<Reader> {
 protected:
    FirstRunTest() : UserJourneyTest(GetParam()) {}
};
INSTANTIATE_TEST_SUITE_P(Readers, FirstRunTest,
                         ::testing::Values(Reader::English, Reader::TraditionalChinese),
                         [](const auto& reader) {
                             // Gives readable test names that end in "/English" or
                             // "/TraditionalChinese" instead of a number.
                             return reader.param == Reader::English ? "English" : "TraditionalChinese";
                         });

TEST_P(FirstRunTest, ControlsAComputerAndDownloadsAFolder) {
    ASSERT_NO_FATAL_FAILURE(sign_in());
    ASSERT_NO_FATAL_FAILURE(get_permission());
    SimulatedUser& ada = *user_;

    // This device has a key now, so the studio can share a folder with it.
    const testing::TemporaryFolder shared;
    std::filesystem::create_directories(shared / "plans/2027");
    base::store_file(shared / "plans/2027/garden.txt", bytes_of("Roses")).value();
    // The newest device is this app, whose key was made in get_permission(). Sharing restarts the
    // host, so it must come before the connection.
    studio_->share(shared.path(), account_->newest_device());
    ASSERT_NO_FATAL_FAILURE(connect_to_studio());

    // The dialog for the destination folder belongs to Qt. The proposed folder is correct.
    ASSERT_TRUE(press_in_toolbar("toolbar-files")) << ada.visible_controls();
    ASSERT_TRUE(ada.click("files-save-to")) << ada.visible_controls();
    ASSERT_TRUE(ada.see("folder-dialog")) << ada.visible_controls();
    ada.wait(1s);  // until the window manager has placed the dialog
    save_screenshot("07-save-to");
    // Closes the dialog without a choice, so the download goes to the proposed folder.
    ada.press("Escape");

    // Download a folder with its contents.
    ASSERT_TRUE(ada.click("remote-file-plans")) << ada.visible_controls();
    ASSERT_TRUE(ada.click("files-pull")) << ada.visible_controls();
    EXPECT_TRUE(testing::eventually("the downloaded folder", [&] {
        // A file that is missing or still incomplete doesn't equal "Roses", so the check is
        // repeated until the whole content is there.
        return base::read_text_file(home_ / "Downloads/plans/2027/garden.txt", 100) == "Roses";
    }));
    save_screenshot("07-files");
}

TEST_F(UserJourneyTest, ControlsTwoComputers) {
    ASSERT_NO_FATAL_FAILURE(sign_in());
    // Kept until the end of the test, where the button must return to the same height after full
    // screen.
    const auto maximized = maximize();
    ASSERT_TRUE(maximized);
    ASSERT_NO_FATAL_FAILURE(get_permission());
    SimulatedUser& ada = *user_;
    // Without this, the check for "applied newer snapshot" below could be met by a line that was
    // printed before the permission existed.
    while (office_->host().next_line(0s)) {  // skips the output from before the approval
    }
    ASSERT_NO_FATAL_FAILURE(connect_to_studio());

    // Draw a line, and turn the mouse wheel.
    const int x = picture_->x + picture_->width / 2, y = picture_->y + picture_->height / 2;
    ada.drag(x, y, x + 200, y + 100);
    ada.turn_wheel(x, y, 1);
    std::vector<std::string> happened;
    // Reads the events one by one until "-5", the release of the wheel, which is sent last. The
    // limit of 50 ends the loop if it never comes.
    for (int i = 0; i < 50 && std::ranges::count(happened, "-5") == 0; ++i) {
        std::ranges::copy(studio_->window().events(1), std::back_inserter(happened));
    }
    // Button 1 comes from the drag, button 5 from turning the wheel down. Further events between
    // them don't matter.
    EXPECT_THAT(happened, IsSupersetOf({"+1", "-1", "+5", "-5"}));

    // Another codec and size don't interrupt the video.
    ASSERT_TRUE(press_in_toolbar("toolbar-quality")) << ada.visible_controls();
    ASSERT_TRUE(ada.click("stream-codec-*|VP8")) << ada.visible_controls();
    ASSERT_TRUE(ada.click("transmit-mode-1")) << ada.visible_controls();
    ada.wait(1s);
    save_screenshot("07-quality");
    ASSERT_TRUE(ada.click("stream-hide")) << ada.visible_controls();
    // The host's own output shows that the choice has reached it, which the app's controls alone
    // wouldn't prove.
    EXPECT_TRUE(studio_->host().line_with("Vp8", kUserTimeout));
    EXPECT_TRUE(ada.shows_text("session-link-strip", "Connected"));

    // Copy and paste in both directions.
    const auto here = clipboard_of(base::environment("DISPLAY").value()),
               there = clipboard_of(studio_->desktop());
    here->set_text("from Ada's desk");
    EXPECT_TRUE(eventually_contains(*there, "from Ada's desk"));
    there->set_text("from the studio");
    EXPECT_TRUE(eventually_contains(*here, "from the studio"));
    // The limit of 256 KB is 262,144 bytes, so this text is one byte too long.
    there->set_text(std::string(262'145, 'x'));
    EXPECT_TRUE(ada.shows_text("notice-text", "copied on the remote computer is over 256 KB"))
        << ada.visible_controls();

    // Leave full screen, and open another computer in a second tab.
    save_screenshot("07-toolbar");
    ASSERT_TRUE(press_in_toolbar("toolbar-fullscreen")) << ada.visible_controls();
    ASSERT_TRUE(ada.click("sessions-home")) << ada.visible_controls();
    // Each host fetches the permission on its own, so the connection to the studio doesn't show
    // that the office has it, too.
    EXPECT_TRUE(office_->host().line_with("applied newer snapshot", kUserTimeout))
        << "the host requests updates every ten seconds";
    // This time the computer is chosen by its access ID instead of its card.
    ASSERT_TRUE(ada.fill("home-target", account_->access_id(office_->host_id))) << ada.visible_controls();
    ada.press("Return");
    // The name is part of the expected text, because the studio's session is connected as well and
    // "Connected" alone would match it.
    ASSERT_TRUE(ada.shows_text("session-link-strip", "Connected · Office")) << ada.visible_controls();
    ada.wait(1s);
    save_screenshot("08-two-sessions");
    ada.type("Hello, office!");
    EXPECT_EQ(office_->window().typed(14), "Hello, office!");

    // The connection is lost, and restored in the same tab.
    office_->host().kill();
    // The loss must be seen before the host starts again. Otherwise, the next "Connected" could
    // still be the state from before.
    EXPECT_TRUE(ada.shows_text("session-link-strip", "Reconnecting")) << ada.visible_controls();
    save_screenshot("09-link-lost");
    office_->start_host();
    EXPECT_TRUE(ada.shows_text("session-link-strip", "Connected")) << ada.visible_controls();
    save_screenshot("10-link-found");
    office_->restart_desktop();
    EXPECT_TRUE(ada.shows_text("session-link-strip", "Connected")) << ada.visible_controls();
    // The strip may have said "Connected" throughout, so the host's output has to show that it
    // noticed the loss of its desktop.
    EXPECT_TRUE(office_->host().line_with("the X server is gone"));

    ASSERT_TRUE(press_in_toolbar("toolbar-fullscreen")) << ada.visible_controls();
    ada.wait(1s);
    save_screenshot("11-tabs");
    ASSERT_TRUE(ada.click("sessions-home")) << ada.visible_controls();
    // While the button isn't visible, its height counts as 0, and the check is repeated.
    EXPECT_TRUE(testing::eventually("the window is maximized again after full screen",
                                    [&] { return ada.see("rail-home").value_or(Seen{}).y == maximized->y; }));
    ASSERT_NO_FATAL_FAILURE(sign_out());
    save_screenshot("12-signed-out");
}

TEST_F(UserJourneyTest, NextUserCantControlComputersOfThePreviousUser) {
    // Bob is a user of the same service, but both computers were added to Ada's account.
    account_->add_user_with_totp(kBob, kPassword);
    ASSERT_NO_FATAL_FAILURE(sign_in());
    ASSERT_NO_FATAL_FAILURE(get_permission());
    ASSERT_NO_FATAL_FAILURE(connect_to_studio());
    SimulatedUser& user = *user_;
    // Leaves full screen, so that the controls of the window can be reached again.
    ASSERT_TRUE(press_in_toolbar("toolbar-fullscreen")) << user.visible_controls();
    ASSERT_TRUE(user.click("sessions-home")) << user.visible_controls();
    ASSERT_NO_FATAL_FAILURE(sign_out());

    ASSERT_NO_FATAL_FAILURE(enter_login(kBob));
    // Bob has no card for the studio, so he enters its ID by hand.
    ASSERT_TRUE(user.fill("home-target", studio_->host_id)) << user.visible_controls();
    user.press("Return");
    ASSERT_TRUE(user.see("dialog-primary")) << user.visible_controls() << studio_->host().transcript();
    user.wait(1s);
    save_screenshot("40-refused");
    // By now the refusal is visible, so a single look is enough. Waiting for a picture that must
    // not come would only cost time.
    EXPECT_FALSE(user.see("remote-video", 0s));
    user.press("Escape");
    ASSERT_NO_FATAL_FAILURE(sign_out());

    ASSERT_NO_FATAL_FAILURE(enter_login(kAda));
    // Goes straight to the card, without get_permission(): the permission from before must have
    // survived Bob's visit.
    ASSERT_TRUE(user.click(studio_->card)) << user.visible_controls();
    EXPECT_TRUE(user.see("remote-video")) << "Ada's permission is still valid" << user.visible_controls();
}

TEST_F(UserJourneyTest, TypedTextNeverReachesAnotherComputer) {
    // Adds the size to which the screen is switched further below.
    testing::add_display_mode(1024, 700);
    ASSERT_NO_FATAL_FAILURE(sign_in());
    ASSERT_NO_FATAL_FAILURE(get_permission());
    ASSERT_NO_FATAL_FAILURE(connect_to_studio());
    SimulatedUser& ada = *user_;

    // Leave full screen and switch to another computer without a mouse.
    ada.press("Control+Alt+Home");
    ASSERT_TRUE(ada.see("toolbar-fullscreen")) << ada.visible_controls();
    save_screenshot("30-toolbar");
    // Five steps lead from the start of the toolbar to the button that leaves full screen. The
    // number must change with the order of the buttons.
    for (int button = 0; button < 5; ++button) ada.press("Tab");
    ada.press("Return");
    ASSERT_TRUE(ada.click("sessions-home")) << ada.visible_controls();
    ASSERT_TRUE(ada.click(office_->card)) << ada.visible_controls();
    ASSERT_TRUE(ada.shows_text("session-link-strip", "Connected · Office")) << ada.visible_controls();
    ada.wait(1s);
    ada.type("Hello, office!");
    EXPECT_EQ(office_->window().typed(14), "Hello, office!");

    // A router restarts, and the session continues.
    network_->set_connected(false);
    // Without its first letter, the word matches both "Reconnecting" and "reconnecting".
    EXPECT_TRUE(ada.shows_text("session-link-strip", "econnecting")) << ada.visible_controls();
    ada.wait(20s);
    // A single look after 20 s: the app must still be trying, and must not have given up.
    EXPECT_TRUE(ada.shows_text("session-link-strip", "econnecting", 0s)) << ada.visible_controls();
    network_->set_connected(true);
    EXPECT_TRUE(ada.shows_text("session-link-strip", "Connected")) << ada.visible_controls();

    // The remote user ends the session while Ada is typing a password. In the meantime, the screen has become
    // smaller.
    platform::XScreens screens;
    platform::XDisplayModes modes;
    const std::uint32_t screen = screens.displays()->front().number;
    EXPECT_TRUE(modes.set(screen, {.width = 1024, .height = 700, .pixel_width = 1024, .pixel_height = 700}));
    // The thread only types, which uses the connection to the X server, while the test meanwhile
    // only asks the app for texts. Neither gets in the way of the other as long as the test
    // doesn't click or press keys before join().
    auto typing = base::Thread::start("typing", [&](const std::stop_token& stop) {
                      while (!stop.stop_requested()) {
                          ada.type("secret1");
                          // These keys would operate a button that gets the focus when the session
                          // ends. The page must still be there afterwards, although Ada types on.
                          for (const char* const key : {"Tab", "space", "Tab", "Return"}) ada.press(key);
                      }
                  }).value();
    office_->end_session();
    EXPECT_TRUE(ada.shows_text("ended-session-title", "Office")) << ada.visible_controls();
    ada.wait(2s);  // she types on
    typing.request_stop();
    // A round that has begun is typed to its end. After that, the test may use mouse and keyboard
    // again.
    typing.join();
    EXPECT_TRUE(
        ada.shows_text("ended-session-reason", "The person at the remote computer has ended the session"));
    save_screenshot("31-session-ended");
    EXPECT_FALSE(ada.see("ended-session-connect", 0s)) << "the office would refuse it";
    const auto button = ada.see("ended-session-dismiss");
    ASSERT_TRUE(button) << ada.visible_controls();
    EXPECT_LT(button->x + button->width, 1024) << "the window must fit on the smaller screen";

    ada.wait(2s);
    // The studio's session has stayed open in the background since the office was opened, and is
    // shown again now.
    ASSERT_TRUE(ada.click("rail-sessions")) << ada.visible_controls();
    ASSERT_TRUE(ada.shows_text("session-link-strip", "Studio")) << ada.visible_controls();
    ASSERT_TRUE(ada.shows_text("session-link-strip", "Connected"))
        << "a hidden session reconnects only when it is shown";
    ada.wait(1s);
    ada.type("Back!");
    // The window holds the 14 characters from the start and the 5 of "Back!", 19 in all. Any part
    // of the password would change this text.
    EXPECT_EQ(studio_->window().typed(19), "Hello, studio!Back!")
        << "the password must not have reached the studio";

    // Without a relay, the app doesn't blame the other computer.
    relay_.reset();
    ASSERT_TRUE(press_in_toolbar("toolbar-disconnect")) << ada.visible_controls();
    ASSERT_TRUE(ada.click(office_->card)) << ada.visible_controls();
    // The office's host still runs, and only the relay is missing, so the message must speak of
    // the access server.
    EXPECT_TRUE(ada.shows_text("notice-text", "Could not reach a Quillomar access server"))
        << ada.visible_controls();
    EXPECT_TRUE(ada.shows_text("status-pop", "Not connected")) << ada.visible_controls();
    save_screenshot("32-no-relay");
}

TEST_P(FirstRunTest, AllowsControlOfTheirOwnComputer) {
    ASSERT_NO_FATAL_FAILURE(sign_in());
    SimulatedUser& ada = *user_;
    // The account service fails, and the home page shows it.
    account_->override_answer("POST /api/me/hosts*", testing::HttpServer::Answer{.status = 503});
    ASSERT_TRUE(ada.click("home-allow-remote-control")) << ada.visible_controls();
    ASSERT_TRUE(ada.shows_text("home-notice", localized("Could not add this computer", "無法新增本機")))
        << ada.visible_controls();
    save_screenshot("20-not-added");
    // Removes the override, so that the service answers by itself again.
    account_->override_answer("POST /api/me/hosts*", std::nullopt);
    // The refresh also takes up the failed registration again, so the switch doesn't need a second
    // click.
    ASSERT_TRUE(ada.click("home-refresh")) << ada.visible_controls();
    // The account accepts a new host only with a code.
    ASSERT_TRUE(ada.see("host-registration-totp")) << ada.visible_controls();
    ada.type(account_->code(kAda));
    save_screenshot("20-code");
    ada.press("Return");
    EXPECT_TRUE(ada.see("home-access-id")) << ada.visible_controls();
    save_screenshot("21-access-id");
    // Loads the key that this computer got when remote control was allowed. If the file were
    // missing, a new key would be made here, and its ID would not be listed as online.
    const auto key = transport::DeviceIdentity::load_or_generate(home_ / ".quillomar/host.key").value();
    EXPECT_TRUE(testing::eventually("this computer is listed as online",
                                    [&] { return account_->lists_as_online(key.device_id); }));

    ASSERT_TRUE(ada.click("home-password-update")) << ada.visible_controls();
    EXPECT_TRUE(ada.shows_text("host-service-state", localized("Helper service running", "輔助服務執行中")))
        << ada.visible_controls();
    ASSERT_TRUE(ada.see("host-uptime")) << ada.visible_controls();
    save_screenshot("22-hosting");
    const auto top = ada.see("host-chips");
    ASSERT_TRUE(top);
    // Scrolls down, so that the registration state comes into view.
    ada.turn_wheel(top->x, top->y, 20);
    EXPECT_TRUE(ada.shows_text("host-registration-state", localized("Registered", "已註冊")))
        << ada.visible_controls();
    save_screenshot("23-registered");

    ASSERT_TRUE(ada.click("host-settings-back")) << ada.visible_controls();
    // The same switch now turns remote control off, and the access ID must disappear.
    ASSERT_TRUE(ada.click("home-allow-remote-control")) << ada.visible_controls();
    EXPECT_TRUE(ada.see("home-no-access-id")) << ada.visible_controls();
    EXPECT_TRUE(testing::eventually("this computer is listed as offline",
                                    [&] { return !account_->lists_as_online(key.device_id); }));
    ada.wait(1s);
    save_screenshot("24-turned-off");
    // The account knows this computer by now, so the access ID comes back without another code.
    ASSERT_TRUE(ada.click("home-allow-remote-control")) << ada.visible_controls();
    EXPECT_TRUE(ada.see("home-access-id")) << ada.visible_controls();

    // Another computer signs out everywhere. Remote control can be turned off without signing in again.
    account_->override_answer(
        "*", testing::HttpServer::Answer{.status = 401, .body = R"({"error":"session_invalidated"})"});
    // From here on, the service answers with 401 to everything, and the refresh makes the app
    // notice.
    ASSERT_TRUE(ada.click("home-refresh")) << ada.visible_controls();
    // The address is filled in already, so Ada only has to enter her password.
    ASSERT_TRUE(ada.shows_text("email-field", kAda)) << ada.visible_controls();
    save_screenshot("25-login-expired");
    ASSERT_TRUE(ada.click("account-back-button")) << ada.visible_controls();
    ada.wait(1s);
    save_screenshot("26-connect");
    ASSERT_TRUE(ada.click("identity-allow-remote-control")) << ada.visible_controls();
    // The file tells launchd to run the host for this user. Once it is gone, remote control is
    // off, although the account rejects the app's requests.
    const auto service = home_ / "Library/LaunchAgents/com.quillomar.host.plist";
    EXPECT_TRUE(testing::eventually("remote control is turned off",
                                    [&] { return !std::filesystem::exists(service); }));
}

}  // namespace
}  // namespace quillomar::e2e

#include "app/ui/home/home_page.h"

#include <QLineEdit>
#include <QScrollBar>
#include <QTest>
#include <QWheelEvent>

#include "app/ui/controls/label.h"
#include "app/ui/controls/status.h"
#include "app/ui/testing/test_window.h"
#include "base/environment.h"
#include "base/testing/http_server.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::app::testing {
namespace {

using quillomar::testing::HttpServer;
using namespace std::chrono_literals;

std::string ago(std::chrono::seconds time) { return base::to_rfc3339(base::utc_now() - time); }

bridge::DeviceListItem device(const std::string& name, const std::string& os, const std::string& host_id,
                              const std::string& owner = "lena") {
    bridge::DeviceListItem device;
    device.id = name.substr(0, name.find(' '));
    device.palvenor_id = host_id;
    device.hostname = name;
    device.os = os;
    device.owner_user_id = owner;
    device.can_connect = true;
    device.connectable_host_id = host_id;
    device.host_online = true;
    return device;
}

std::vector<bridge::DeviceListItem> office_devices() {
    std::vector<bridge::DeviceListItem> all{
        device("Studio Mac", "macOS 14.5", "564a75a75463474c02b1e0877acd3f16"),
        device("Lena’s MacBook Pro", "macOS 15.1", "9c1b20fe4471a8823b06c5d9e7f01a2b"),
        device("render-node-01", "Ubuntu Linux 22.04", "03af6d95b7e84c1a90d27f63be58c4a1"),
        device("Front Desk", "Windows 11", "e1807bc2d3964f5aa88b10c7d2e6f394", "bob"),
        device("Accounting PC", "Windows 11", "7ab94d0156e3f28cc4b7a1905d6e83f2", "bob"),
        device("build-server", "Debian Linux 12", "41d6ee827cb05a39f0c8b2d4176ea5f3"),
        device("Warehouse Terminal", "Windows 10", "b8f23c6a90d7e14fa25c08b7d391e6f4", "bob"),
        device("Meeting Room Board", "Android 13", "2e50c9d8f7416ba3c05d92e7b18fa364", "bob")};
    all[3].host_online = all[7].host_online = false;
    all[3].host_last_seen_at = ago(2h + 5min);
    all[7].last_seen_at = ago(std::chrono::hours(80));
    all[6].can_connect = false;
    all[6].effective_permission = "view";
    return all;
}

/// The home page of a user who has the devices of an office.
class HomePageTest : public ::testing::Test {
 protected:
    void open(std::vector<bridge::DeviceListItem> devices = office_devices(), QSize size = {1280, 832}) {
        test.emplace(size);
        test->library.answer_always<call::account_save_session>({});
        test->library.answer_always<call::account_register_device>({});
        test->library.answer_always<call::client_identity_load>({});
        test->library.answer_always<call::client_identity_load_or_create>(
            {.identity = {
                 {.secret_key = {}, .public_key = {}, .device_id = std::string(32, 'c'), .key_path = {}}}});
        test->library.answer_always<call::trust_local_status>({});
        test->library.answer_always<call::controller_hardware_status>(hardware);
        const bridge::AccountSession session{
            .base_url = server.url(),
            .access_token = "token",
            .user = {{.id = "lena", .email = "lena@example.org", .display_name = "Lena Hoffmann"}}};
        result(test->app.account.set_account_session(session, result(test->app.account.begin_sign_in())));
        test->app.navigator.show(Page::Home);
        load({.devices = std::move(devices)});
    }
    void load(const bridge::AccountDeviceListResult& answer) {
        test->library.answer<call::account_list_devices>(answer);
        ASSERT_TRUE(wait_until([&] { return !test->app.device_list.loading(); }));
        test->process_pending_events();
    }
    std::size_t loads() const { return test->library.calls<call::account_list_devices>().size(); }
    QString text(const char* name) { return test->find<Label>(name)->text(); }
    QAbstractScrollArea* body() {
        const auto* const pull = test->window.findChild<QWidget*>("pull-to-refresh");
        return qobject_cast<QAbstractScrollArea*>(pull->parentWidget());
    }
    void turn_wheel(int angle) {
        QWidget* const page = body()->viewport();
        const QPointF place(5, 5);
        QWheelEvent event(place, page->mapToGlobal(place), {}, {0, angle}, Qt::NoButton, Qt::NoModifier,
                          Qt::NoScrollPhase, false);
        QCoreApplication::sendEvent(page, &event);
    }

    const quillomar::testing::TemporaryFolder home;
    bridge::ControllerHardwareStatus hardware{
        .available = true, .reason = "available", .backend = "chip", .detail = ""};
    HttpServer server{[](const HttpServer::Request&) -> HttpServer::Answer { return {}; }};
    std::optional<TestWindow> test;
};

TEST_F(HomePageTest, ShowsTheDevices) {
    open();
    EXPECT_EQ(text("home-identity"), "Lena Hoffmann · lena@example.org");
    EXPECT_EQ(text("device-card-Front-blocked"), "Offline");
    EXPECT_EQ(text("device-card-Warehouse-blocked"), "Not authorized");
    EXPECT_FALSE(test->shows("device-card-Studio-blocked"));
    QTest::mouseMove(test->find("device-card-Studio"));
    test->save_screenshots("home");
    for (const QSize size : {QSize(1680, 1000), QSize(800, 900), QSize(420, 800)}) {
        test->window.resize(size);
        test->save_screenshots(QString("home-%1").arg(size.width()));
    }
    test->process_pending_events();
    const auto* const target = test->find<QLineEdit>("home-target");
    constexpr int kPadding = 20;
    EXPECT_GT(target->width(), target->fontMetrics().horizontalAdvance(target->placeholderText()) + kPadding);
}

TEST_F(HomePageTest, ShowsThatADeviceHasGoneOffline) {
    auto devices = office_devices();
    open(devices);
    devices[0].host_online = false;
    test->click("home-refresh");
    load({.devices = devices});
    EXPECT_EQ(text("device-card-Studio-blocked"), "Offline");
    EXPECT_EQ(test->find("device-card-Studio-blocked")->size(),
              test->find("device-card-Front-blocked")->size());
}

TEST_F(HomePageTest, FiltersTheDevices) {
    open();
    test->click("home-os-filter-windows");
    EXPECT_TRUE(test->shows("device-card-Front"));
    EXPECT_FALSE(test->shows("device-card-Studio"));
    test->click("home-group-1");
    EXPECT_EQ(text("home-empty"), "No devices available") << "none of the Windows devices belongs to Lena";
    test->click("home-os-filter-all");
    EXPECT_TRUE(test->shows("device-card-Studio"));
    EXPECT_FALSE(test->shows("device-card-Front"));

    test->click("home-group-2");
    test->save_screenshots("home-no-favourites");
    test->click("home-empty-button");
    test->click("device-card-Front-menu");
    test->save_screenshots("home-menu");
    test->click("menu-0");
    test->click("home-group-2");
    EXPECT_TRUE(test->shows("device-card-Front"));
    EXPECT_FALSE(test->shows("device-card-Studio"));
}

TEST_F(HomePageTest, ConnectsOrShowsWhyNot) {
    open();
    test->click("device-card-Front");
    EXPECT_TRUE(test->app.navigator.notice()->text.to_string().startsWith("This device is offline"));
    test->save_screenshots("home-notice");
    EXPECT_FALSE(test->app.sessions.is_connecting());

    test->click("device-card-Studio");
    EXPECT_TRUE(test->shows("device-card-Studio-connecting"));
    EXPECT_FALSE(test->find("device-card-Studio")->isEnabled());
    EXPECT_FALSE(test->find("home-connect-button")->isEnabled());
    test->save_screenshots("home-connecting");
}

TEST_F(HomePageTest, ConnectsToATypedTarget) {
    open();
    test->type("home-target", "   ");
    test->press(Qt::Key_Return);
    EXPECT_FALSE(test->app.sessions.is_connecting());
    test->type("home-target", "  " + QString(32, 'f') + " ");
    test->press(Qt::Key_Return);
    test->save_screenshots("home-typed");
    EXPECT_TRUE(test->app.sessions.is_connecting(QString(32, 'f')));
    EXPECT_FALSE(test->find("home-connect-button")->isEnabled());
}

TEST_F(HomePageTest, ShowsThatThisComputerCantControlOthers) {
    hardware = {.available = false, .reason = "no_hardware_backend", .backend = "", .detail = ""};
    open();
    const QString why = text("controller-unavailable-banner");
    EXPECT_FALSE(why.isEmpty());
    EXPECT_FALSE(test->find("home-connect-button")->isEnabled());
    EXPECT_EQ(text("device-card-Studio-blocked"), "Can't control");
    test->click("device-card-Studio");
    EXPECT_EQ(test->app.navigator.notice()->text.to_string(), why);
    test->save_screenshots("home-no-controller");
}

TEST_F(HomePageTest, ReloadsOnRequest) {
    open();
    const std::size_t before = loads();
    test->press(Qt::Key_F5);
    EXPECT_EQ(loads(), before + 1);
    EXPECT_TRUE(test->shows("home-devices-loading"));
    load({.error = {{bridge::AccountErrorKind::ServerError, "busy", "server error 503: busy"}}});
    EXPECT_EQ(text("home-empty"), "Failed to load devices");
    EXPECT_EQ(text("home-empty-text"), "Check your network and try again.") << "doesn't repeat the title";
    EXPECT_EQ(test->find<StatusStrip>("home-notice")->items()[0].text.to_string(), kDevicesNotLoaded.english);
    test->save_screenshots("home-failed");

    test->click("home-empty-button");
    load({.devices = office_devices()});
    EXPECT_EQ(loads(), before + 2);
    EXPECT_FALSE(test->shows("home-notice"));
}

TEST_F(HomePageTest, OffersARequiredUpdateAgain) {
    open();
    test->library.answer_always<call::account_check_for_update>({});
    RequiredUpdate& update = test->app.account.required_update;
    update.offer({});  // when the app has started
    for (const char* const button : {"home-refresh", "home-empty-button"}) {
        update.close();
        test->process_pending_events();
        update.offer({});
        EXPECT_FALSE(update.prompt()) << "only the user's requests show the dialog again";
        test->click(button);
        load({.error = {{{}, "client_version_unsupported", ""}}});
        EXPECT_TRUE(text("home-empty-text").contains("no longer supported")) << "it isn't the network";
        EXPECT_TRUE(wait_until([&] { return update.prompt(); })) << button;
    }
}

TEST_F(HomePageTest, ReloadsSoonAfterAFailure) {
    open();
    test->press(Qt::Key_F5);
    load({.error = {{bridge::AccountErrorKind::ServerError, "busy", "server error 503: busy"}}});
    const std::size_t before = loads();
    ASSERT_TRUE(wait_until([&] { return loads() > before; }));
    test->library.answer<call::account_list_devices>({.devices = office_devices()});
    EXPECT_TRUE(wait_until([&] { return !test->shows("home-notice"); }));
}

TEST_F(HomePageTest, ReloadsWhenItIsShownAgain) {
    open();
    const std::size_t before = loads();
    test->app.navigator.show(Page::Settings);
    test->app.navigator.leave(Page::Settings);
    ASSERT_TRUE(wait_until([&] { return loads() == before + 1; }));
    EXPECT_TRUE(test->shows("device-card-Front")) << "the old list stays visible while loading";
    test->library.answer<call::account_list_devices>({.devices = {device("New Mac", "macOS 15.1", "")}});
    EXPECT_TRUE(wait_until([&] { return test->shows("device-card-New"); }));
    Q_EMIT qGuiApp->applicationStateChanged(Qt::ApplicationActive);
    EXPECT_TRUE(wait_until([&] { return loads() == before + 2; }))
        << "the list reloads when the app becomes active, too";
    test->click("home-refresh");
    EXPECT_EQ(loads(), before + 2) << "the request in progress is reused";
    EXPECT_TRUE(test->shows("home-devices-loading"));
}

TEST_F(HomePageTest, ReloadsWhenPulledDown) {
    open();
    const std::size_t before = loads();
    QThread::msleep(350);  // otherwise the wheel could still be scrolling
    turn_wheel(120);
    EXPECT_EQ(loads(), before);
    turn_wheel(120);
    EXPECT_EQ(loads(), before + 1);
    EXPECT_TRUE(test->shows("pull-to-refresh"));
    test->save_screenshots("home-pulled");
    load({.devices = office_devices()});
    EXPECT_FALSE(test->shows("pull-to-refresh"));

    body()->verticalScrollBar()->setValue(50);
    body()->verticalScrollBar()->setValue(0);
    turn_wheel(360);
    EXPECT_EQ(loads(), before + 1) << "the wheel has only scrolled up";

    QWidget* const page = test->find("home-devices");
    QTest::mousePress(page, Qt::LeftButton, {}, {5, 5});
    QTest::mouseMove(page, {5, 100});
    QTest::mouseRelease(page, Qt::LeftButton, {}, {5, 100});
    EXPECT_EQ(loads(), before + 2);
}

}  // namespace
}  // namespace quillomar::app::testing

#include "app/core/connect/connector.h"

#include <gtest/gtest.h>

#include "app/core/account/account_session_manager.h"
#include "app/core/account/controller_capability_store.h"
#include "app/core/common/navigator.h"
#include "app/core/session/session_registry.h"
#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"
#include "base/testing/http_server.h"

namespace quillomar::app::testing {
namespace {

using quillomar::testing::HttpServer;
using namespace std::chrono_literals;
using enum ConnectOutcome;

const QString kOffice(32, u'a');
const QString kHome(32, u'b');

/// A signed-in user, and a library that can answer connection attempts.
class ConnectorTest : public ::testing::Test {
 protected:
    ConnectorTest() {
        set_language(Language::English);
        library.answer_always<call::account_save_session>({});
        library.answer_always<call::controller_hardware_status>(
            {.available = true, .reason = "available", .backend = "enclave", .detail = ""});
        library.answer_always<call::client_identity_load_or_create>(
            {.identity = {{.secret_key = {}, .public_key = {}, .device_id = "me", .key_path = ""}}});
        library.answer_always<call::pop_selector_config_dto_default>({.samples_per_pop = 5});
        library.answer_always<call::connection_diagnostics_snapshot_json>("[]");
        library.answer_always<call::trust_controller_key_session>(77);
        library.answer_always<call::trust_local_status>({});
        library.answer_always<call::quillomar_probe_active_pop>({});
        sign_in();
        connector.dialer.view_size = {1280.6, 15.4};
        connector.dialer.lacks_ipv4 = [this] { return lacks_ipv4; };
        connector.reconnect_pauses = {0ms, 1ms, 1ms};
        connector.offline_pause = connector.permission_pause = 1ms;
        QObject::connect(&connector, &Connector::failed,
                         [this](const ConnectFailure& failure) { failures.push_back(failure.kind); });
    }
    void sign_in() {
        const bridge::AccountSession session{
            .base_url = server.url(),
            .access_token = "token",
            .user = {{.id = "ada", .email = "", .display_name = "", .connect_rv2_required = true}}};
        result(account.set_account_session(session, result(account.begin_sign_in())));
    }

    /// Sets the result of the next attempt.
    void accept(std::int64_t session) { library.answer<call::connect_v2>({.session = {{session}}}); }
    void refuse(const std::string& code, const std::string& message = "", int times = 1) {
        for (int i = 0; i < times; ++i)
            library.answer<call::connect_v2>({.error = {{bridge::ConnectErrorKind::Session, code, message}}});
    }
    std::size_t attempts() const { return library.calls<call::connect_v2>().size(); }
    std::vector<std::int64_t> ended() const {
        std::vector<std::int64_t> numbers;
        for (const auto& [session] : library.calls<call::session_disconnect>()) numbers.push_back(session);
        return numbers;
    }
    std::string notice() {
        return navigator.notice() ? navigator.notice()->text.to_string().toStdString() : "";
    }
    ConnectOutcome connect(const QString& typed) { return result(connector.connect_to_target(typed)); }

    bool lacks_ipv4 = false;
    std::string hosts_reply;
    int hosts_status = 200;
    HttpServer server{[this](const HttpServer::Request&) {
        return HttpServer::Answer{.status = hosts_status, .body = hosts_reply};
    }};
    FakeLibrary library;
    AccountSessionManager account{library};
    ControllerCapabilityStore hardware{library};
    SessionRegistry sessions{library};
    Navigator navigator;
    Connector connector{library, account, hardware, sessions, navigator};
    std::vector<ConnectFailureKind> failures;
};

TEST_F(ConnectorTest, OpensTheSessionInATab) {
    bridge::DeviceListItem device;
    device.hostname = "office";
    device.os = "Ubuntu";
    device.connectable_host_id = kOffice.toStdString();
    auto connected = connector.connect_to_device(device);
    ASSERT_TRUE(wait_until([&] { return attempts() == 1; }));
    EXPECT_TRUE(connector.is_connecting_to(device));
    EXPECT_EQ(result(connector.connect_to_device(device)), Stop)
        << "a connection attempt is already in progress";
    accept(5);
    EXPECT_EQ(result(connected), Connected);
    EXPECT_FALSE(connector.is_connecting_to(device));
    ASSERT_EQ(sessions.tabs().size(), 1);
    const SessionTab& tab = sessions.tabs()[0];
    EXPECT_EQ(std::tuple(tab.session, tab.label, tab.target, tab.platform),
              std::tuple(5, "office", kOffice, "Ubuntu"));
    EXPECT_EQ(navigator.pages().back(), Page::Sessions);

    const auto [params, key_session] = library.calls<call::connect_v2>()[0];
    EXPECT_EQ(params.host_id, kOffice.toStdString());
    EXPECT_EQ(params.identity.device_id, "me");
    EXPECT_EQ(params.pop_selector.samples_per_pop, 5);
    EXPECT_EQ(params.preferred_width, 1280);
    EXPECT_EQ(params.preferred_height, std::nullopt);
    EXPECT_EQ(params.connect_rv2_required, true);
    EXPECT_EQ(params.direct_addr, std::nullopt);
    EXPECT_EQ(key_session, 77);

    navigator.leave(Page::Sessions);
    EXPECT_EQ(connect(kOffice.toUpper()), Connected) << "shows the tab that is open";
    EXPECT_EQ(navigator.pages().back(), Page::Sessions);
    EXPECT_EQ(attempts(), 1);
}

TEST_F(ConnectorTest, ASlowComputerDoesntTakeThePlaceOfTheSessionThatTheUserHasOpenedSince) {
    accept(5);
    connect(kOffice);
    navigator.show(Page::Home);
    auto connected = connector.connect_to_target(kHome);
    ASSERT_TRUE(wait_until([&] { return attempts() == 2; }));
    navigator.show(Page::Sessions);
    accept(6);
    EXPECT_EQ(result(connected), Connected);
    EXPECT_EQ(sessions.tabs().size(), 2);
    EXPECT_EQ(sessions.active()->target, kOffice);
    EXPECT_EQ(notice(), "The session with " + kHome.toStdString() + " is open.");

    navigator.show(Page::Home);
    navigator.notice()->run();
    EXPECT_EQ(sessions.active()->target, kHome);
    EXPECT_EQ(navigator.pages().back(), Page::Sessions);
}

TEST_F(ConnectorTest, RejectsInvalidRequestsWithoutConnecting) {
    EXPECT_EQ(connect("  "), Stop);
    EXPECT_EQ(notice(), "Enter an access ID, a name or an address");

    connector.known.hosts = {{.host_id = kOffice.toStdString()}, {.host_id = kHome.toStdString()}};
    EXPECT_EQ(connect("10.0.0.5:21230"), Stop);
    EXPECT_TRUE(notice().starts_with("An address works only while the account has one other computer"));

    connector.known.hosts[0].display_id = "12345678";
    connector.known.own_ids = {kOffice.toStdString()};
    EXPECT_EQ(connect("1234 5678"), Stop);
    EXPECT_EQ(notice(), "That is this computer. Enter the access ID of another one.");
    connector.known.own_ids = {};

    sessions.set_session_cap(1);
    sessions.open_session_tab({.session = 1, .label = "", .target = "elsewhere"});
    EXPECT_EQ(connect(kOffice), Stop);
    EXPECT_EQ(notice(), "You can keep one remote session open at a time.");
    sessions.set_session_cap(2);
    sessions.open_session_tab({.session = 2, .label = "", .target = "elsewhere else"});
    EXPECT_EQ(connect(kOffice), Stop);
    EXPECT_EQ(notice(), "You can keep up to 2 remote sessions open at once.");

    account.local_sign_out();
    EXPECT_TRUE(connector.known.hosts.empty());
    EXPECT_EQ(connect(kOffice), Stop);
    EXPECT_EQ(notice(), "Please sign in first");
    EXPECT_EQ(navigator.pages(), std::vector{Page::SignIn});
    EXPECT_EQ(attempts(), 0);
}

TEST_F(ConnectorTest, ConnectsToAnAddress) {
    connector.known.hosts = {{.host_id = kOffice.toStdString()}};
    accept(5);
    EXPECT_EQ(connect(" 10.0.0.5:21230 "), Connected);
    const auto params = std::get<0>(library.calls<call::connect_v2>()[0]);
    EXPECT_EQ(params.host_id, kOffice.toStdString());
    EXPECT_EQ(params.direct_addr, "10.0.0.5:21230");
    EXPECT_EQ(sessions.tabs()[0].label, "10.0.0.5:21230");
}

TEST_F(ConnectorTest, ConnectsToAnAccessId) {
    connector.known.hosts = {
        {.host_id = kOffice.toStdString(), .display_id = "12345678", .device_label = "Office"}};
    accept(5);
    EXPECT_EQ(connect("1234 5678"), Connected);
    EXPECT_EQ(sessions.tabs()[0].label, "Office");
    EXPECT_EQ(server.requests().size(), 0);

    hosts_reply = R"({"hostId":")" + kHome.toStdString() + R"("})";
    accept(6);
    EXPECT_EQ(connect("22345678"), Connected);
    EXPECT_EQ(sessions.tabs()[1].target, kHome);
    EXPECT_EQ(sessions.tabs()[1].label, "22345678");
    EXPECT_EQ(server.requests().back().target, "/api/me/hosts/by-display-id/22345678");

    hosts_reply = R"({"hostId":"none"})";
    EXPECT_EQ(connect("32345678"), Stop);
    EXPECT_TRUE(notice().starts_with("No device with access ID 32345678 was found")) << notice();
    hosts_status = 404;
    EXPECT_EQ(connect("42345678"), Stop);
    EXPECT_TRUE(notice().starts_with("No device with access ID 42345678 was found")) << notice();
    hosts_status = 500;
    hosts_reply = R"({"error":"internal","message":"no database"})";
    EXPECT_EQ(connect("52345678"), Stop);
    EXPECT_EQ(
        notice(),
        "Could not look up access ID 52345678: The account service couldn't do that. Please try again later.");
}

TEST_F(ConnectorTest, ConnectsToANameIfTheAccountPermitsIt) {
    bridge::DeviceListItem device;
    device.hostname = "office";
    device.host_id = "device 7";
    library.answer<call::account_can_connect>({.value = false});
    EXPECT_EQ(result(connector.connect_to_device(device)), Stop);
    EXPECT_EQ(failures, std::vector{ConnectFailureKind::HostAuthorizationDenied});
    library.answer<call::account_can_connect>({.value = false});
    EXPECT_EQ(connect("offcie"), Stop);
    EXPECT_TRUE(notice().starts_with("No device named offcie was found"))
        << "it isn't in the list: " << notice();
    library.answer<call::account_can_connect>({.error = {{{}, "network", "timed out after 30009 ms"}}});
    EXPECT_EQ(connect("office"), Failed);
    EXPECT_EQ(
        notice(),
        "The account service can't be reached. Check your network and this computer's date and time, then try again.");
    library.answer<call::account_can_connect>({.error = {{{}, "not_found", "not found"}}});
    EXPECT_EQ(connect("offcie"), Stop);
    EXPECT_TRUE(notice().starts_with("No device named offcie was found")) << notice();
    EXPECT_EQ(attempts(), 0);

    device.host_id = kOffice.toStdString();
    connector.known.devices = {device};
    accept(5);
    EXPECT_EQ(connect("Office"), Connected) << "the name belongs to exactly one device with an id";
    EXPECT_EQ(sessions.tabs()[0].target, kOffice);
    EXPECT_EQ(sessions.tabs()[0].label, "office") << "the device's name, not what the user has typed";
    // The account may still list an entry from before the computer became a host.
    connector.known.devices.emplace_back().hostname = "office";
    EXPECT_EQ(connect("office"), Connected);
    connector.known.devices.back().host_id = kHome.toStdString();
    EXPECT_EQ(connect("office"), Stop);
    EXPECT_EQ(notice(),
              "Several devices are called office. Choose one in the device list, or enter its access ID.");

    device.hostname = "laptop";
    device.host_id.reset();
    connector.known.devices = {device};
    EXPECT_EQ(connect("laptop"), Stop);
    EXPECT_EQ(notice(), "This device has no connectable host yet, so it cannot be reached.");
}

TEST_F(ConnectorTest, RetriesOnceAfterAQuickFailure) {
    refuse("session", "broken");
    accept(5);
    EXPECT_EQ(connect(kOffice), Connected);
    EXPECT_TRUE(failures.empty());

    refuse("session", "broken", 2);
    EXPECT_EQ(connect(kHome), Failed);
    EXPECT_EQ(failures, std::vector{ConnectFailureKind::Other});
    EXPECT_EQ(attempts(), 4);

    connector.dialer.quick_failure = 0ms;
    refuse("session", "timeout");
    EXPECT_EQ(connect(kHome), Failed);
    EXPECT_EQ(attempts(), 5);

    connector.dialer.quick_failure = 5s;
    refuse("controller_key_unusable");
    EXPECT_EQ(connect(kHome), Stop);
    EXPECT_EQ(failures.back(), ConnectFailureKind::ControllerKeyUnusable);
    EXPECT_EQ(attempts(), 6);
    EXPECT_FALSE(sessions.is_connecting());
}

TEST_F(ConnectorTest, RetriesIfTheKeySessionHasChanged) {
    const auto connect_while = [&](const auto& happens) {
        const std::size_t before = attempts();
        auto connected = connector.connect_to_target(kOffice);
        EXPECT_TRUE(wait_until([&] { return attempts() == before + 1; }));
        happens();
        refuse("controller_key_auth_canceled");
        return connected;
    };
    auto wiped = connect_while([&] { account.controller_keys.forget_unlocked("the login has ended"); });
    EXPECT_EQ(result(wiped), Stop);
    EXPECT_EQ(failures, std::vector{ConnectFailureKind::ControllerKeyAuthCanceled});

    auto moved = connect_while([&] { library.answer_always<call::trust_controller_key_session>(78); });
    accept(5);
    EXPECT_EQ(result(moved), Connected);
    EXPECT_EQ(std::get<1>(library.calls<call::connect_v2>().back()), 78);
    EXPECT_EQ(failures.size(), 1);
}

TEST_F(ConnectorTest, OffersTheTrustCenterIfNotAuthorized) {
    refuse("host_authorization_denied");
    EXPECT_EQ(connect(kOffice), Stop);
    ASSERT_TRUE(navigator.question());
    EXPECT_EQ(navigator.question()->title.to_string(), "This device is not authorized");
    navigator.answer(true);
    EXPECT_TRUE(wait_until(
        [&] { return !navigator.pages().empty() && navigator.pages().back() == Page::TrustCenter; }));
    EXPECT_TRUE(failures.empty());
}

TEST_F(ConnectorTest, RetriesUntilTheHostReceivesANewPermission) {
    ControlPermission permission = ControlPermission::Missing;
    connector.read_permission = [&] { return QtFuture::makeReadyFuture(permission); };
    refuse("host_authorization_denied");
    EXPECT_EQ(connect(kOffice), Stop);
    EXPECT_EQ(navigator.question()->text.to_string(),
              "This device has no permission to connect to " + kOffice +
                  ". Request permission in the Trust Center, then connect again.");
    navigator.answer(false);

    permission = ControlPermission::Active;
    refuse("host_authorization_denied", "", 3);
    auto connected = connector.connect_to_target(kOffice);
    ASSERT_TRUE(wait_until([&] { return attempts() == 5; }));
    EXPECT_EQ(notice(),
              kOffice.toStdString() + " hasn't received this device's permission yet. Trying again…");
    accept(5);
    EXPECT_EQ(result(connected), Connected);
    EXPECT_FALSE(navigator.notice());
    EXPECT_FALSE(navigator.question());

    connector.permission_timeout = 5ms;
    library.answer_always<call::connect_v2>(
        {.error = {{bridge::ConnectErrorKind::Session, "host_authorization_denied", ""}}});
    EXPECT_EQ(connect(kHome), Stop);
    EXPECT_TRUE(
        navigator.question()->text.to_string().contains("still hasn't received this device's permission"));
}

TEST_F(ConnectorTest, ReportsUnreachableRelaysInsteadOfTheHost) {
    connector.dialer.quick_failure = 0ms;
    refuse("rendezvous", "timed out");
    EXPECT_EQ(connect(kOffice), Failed);
    library.answer_always<call::quillomar_probe_active_pop>(
        {.error = {{{}, "pop_selector", "no relay has answered"}}});
    refuse("rendezvous", "timed out");
    EXPECT_EQ(connect(kOffice), Failed);
    EXPECT_EQ(failures,
              (std::vector{ConnectFailureKind::HostUnreachable, ConnectFailureKind::PopUnavailable}));

    lacks_ipv4 = true;
    refuse("session", "timeout");
    connect(kOffice);
    EXPECT_EQ(failures.back(), ConnectFailureKind::NoIpv4);
}

TEST_F(ConnectorTest, ReportsAnOutdatedHost) {
    const auto verdict = [](const char* decision) {
        return R"([{"timestamp_us":99999999999999999,"event":"host_version_verdict","fields":[{"name":"host_id","value":")" +
               kOffice.toStdString() +
               R"("},{"name":"required","value":"4.2.0"},{"name":"reported","value":"4.1.0"},{"name":"decision","value":")" +
               decision + "\"}]}]";
    };
    const std::string text = "The remote host's Quillomar is too old (4.1.0). Upgrade it to 4.2.0 or later.";
    library.answer_always<call::connection_diagnostics_snapshot_json>(verdict("refuse"));
    refuse("host_below_version_floor");
    EXPECT_EQ(connect(kOffice), Stop);
    EXPECT_EQ(notice(), text);

    navigator.dismiss_notice();
    library.answer_always<call::connection_diagnostics_snapshot_json>(verdict("warn"));
    accept(5);
    EXPECT_EQ(connect(kOffice), Connected);
    EXPECT_TRUE(wait_until([&] { return notice() == text; }));
}

TEST_F(ConnectorTest, ClosesASessionThatThePreviousLoginRequested) {
    auto connected = connector.connect_to_target(kOffice);
    ASSERT_TRUE(wait_until([&] { return attempts() == 1; }));
    account.local_sign_out();
    sign_in();
    accept(5);
    EXPECT_EQ(result(connected), Stop);
    EXPECT_TRUE(sessions.tabs().empty());
    EXPECT_EQ(ended(), std::vector<std::int64_t>{5});
}

TEST_F(ConnectorTest, ReconnectsWithinTheSameTab) {
    library.answer_always<call::session_disconnect>({});
    accept(5);
    connect(kOffice);
    accept(6);
    connect(kHome);
    sessions.select_session_index(0);

    refuse("session", "host busy", 2);
    refuse("session", "host busy", 2);
    accept(7);
    EXPECT_TRUE(result(connector.reconnect_session_tab(5)));
    EXPECT_EQ(ended(), std::vector<std::int64_t>{5});
    ASSERT_EQ(sessions.tabs().size(), 2);
    EXPECT_EQ(sessions.tabs()[0].session, 7);
    EXPECT_EQ(sessions.tabs()[0].id, 5);
    EXPECT_TRUE(failures.empty());

    accept(8);
    accept(9);
    EXPECT_TRUE(result(connector.reconnect_session_tab(5)));
    EXPECT_TRUE(result(connector.reconnect_session_tab(5)));
    EXPECT_FALSE(result(connector.reconnect_session_tab(5))) << "the limit is three attempts in five minutes";
    EXPECT_EQ(sessions.tabs()[0].session, 9);
    accept(9);
    connector.reset_reconnect_limit(5);
    EXPECT_TRUE(result(connector.reconnect_session_tab(5)));

    refuse("session", "broken", 6);
    EXPECT_TRUE(result(connector.reconnect_session_tab(6)));
    EXPECT_EQ(sessions.tabs().size(), 1);
    ASSERT_EQ(sessions.ended().size(), 1);
    EXPECT_EQ(sessions.ended()[0].target, kHome);
    EXPECT_TRUE(sessions.ended()[0].reason.to_string().startsWith("Connection failed (session)"));
    EXPECT_EQ(sessions.ended()[0].details, "session/session: broken");
    EXPECT_EQ(navigator.pages().back(), Page::Sessions) << "the user is looking at the other session";
    EXPECT_TRUE(notice().ends_with("has ended. The home page shows the reason.")) << notice();
    EXPECT_TRUE(failures.empty());

    connect(kOffice);
    accept(10);
    EXPECT_TRUE(result(connector.reconnect_session_tab(5))) << "a manual connection resets the limit";
}

TEST_F(ConnectorTest, SaysThatThePermissionHasEnded) {
    library.answer_always<call::session_disconnect>({});
    accept(5);
    connect(kOffice);
    connector.read_permission = [] { return QtFuture::makeReadyFuture(ControlPermission::Missing); };
    library.answer_always<call::connect_v2>(
        {.error = {{bridge::ConnectErrorKind::Session, "host_authorization_denied", ""}}});
    EXPECT_TRUE(result(connector.reconnect_session_tab(5)));
    ASSERT_EQ(sessions.ended().size(), 1);
    EXPECT_TRUE(sessions.ended()[0].reason.to_string().contains("Request permission in the Trust Center"));
}

TEST_F(ConnectorTest, ShowsTheHomePageWhenTheHostEndsTheSession) {
    library.answer_always<call::session_disconnect>({});
    for (const auto& [target, session] : {std::pair(kOffice, 5), {kHome, 6}}) {
        navigator.show(Page::Home);
        accept(session);
        connect(target);
    }
    library.answer<call::connect_v2>(
        {.error = {{bridge::ConnectErrorKind::Rendezvous, "rendezvous", "host refused: dismissed"}}});
    result(connector.reconnect_session_tab(6));
    EXPECT_EQ(navigator.pages(), std::vector{Page::Home});
    EXPECT_EQ(sessions.active(), nullptr) << "otherwise the user could type into the other computer";
    ASSERT_EQ(sessions.ended().size(), 1);
    EXPECT_TRUE(
        sessions.ended()[0].reason.to_string().startsWith("The person at the remote computer has ended"));
    EXPECT_FALSE(sessions.ended()[0].refused_until.hasExpired());

    accept(7);
    const EndedSession ended = sessions.ended()[0];
    EXPECT_EQ(result(connector.connect_again(ended)), Connected);
    EXPECT_EQ(sessions.active()->target, kHome);
    EXPECT_TRUE(sessions.ended().empty());

    connector.end_tab_without_remote_control(7);
    EXPECT_EQ(navigator.pages(), std::vector{Page::Home});
    ASSERT_EQ(sessions.ended().size(), 1);
    EXPECT_TRUE(sessions.ended()[0].reason.to_string().endsWith("turned off remote control."));
    EXPECT_TRUE(sessions.ended()[0].refused_until.hasExpired()) << "it can be turned on at any time";
}

TEST_F(ConnectorTest, DoesntCountAttemptsWithoutANetwork) {
    connector.dialer.quick_failure = 0ms;
    library.answer_always<call::session_disconnect>({});
    accept(5);
    connect(kOffice);
    library.answer_always<call::quillomar_probe_active_pop>(
        {.error = {{{}, "pop_selector", "no relay has answered"}}});
    refuse("rendezvous", "timed out", 3);
    refuse("rendezvous", "bad rendezvous addr: failed to lookup address information: x", 4);
    auto reconnected = connector.reconnect_session_tab(5);
    ASSERT_TRUE(wait_until([&] { return attempts() == 9; }));
    EXPECT_FALSE(reconnected.isFinished());
    accept(6);
    result(reconnected);
    EXPECT_EQ(sessions.tabs()[0].session, 6);
}

TEST_F(ConnectorTest, ReconnectsAsSoonAsTheHostHasItsPermissionsAgain) {
    library.answer_always<call::session_disconnect>({});
    accept(5);
    connect(kOffice);
    refuse("host_authorization_denied", "", 5);
    accept(6);
    result(connector.reconnect_session_tab(5));
    ASSERT_EQ(sessions.tabs().size(), 1);
    EXPECT_EQ(sessions.tabs()[0].session, 6);

    connector.permission_timeout = 5ms;
    library.answer_always<call::connect_v2>(
        {.error = {{bridge::ConnectErrorKind::Session, "host_authorization_denied", ""}}});
    result(connector.reconnect_session_tab(5));
    ASSERT_EQ(sessions.ended().size(), 1) << "the account has revoked the permission";
    EXPECT_TRUE(sessions.ended()[0].reason.to_string().contains("refused this device"));
}

TEST_F(ConnectorTest, AttemptsToLoadTheProfileWithoutANetworkDontCount) {
    hosts_status = 503;
    const bridge::AccountSession without_profile{.base_url = server.url(), .access_token = "token"};
    result(account.set_account_session(without_profile, result(account.begin_sign_in())));
    library.answer_always<call::session_disconnect>({});
    library.answer_always<call::quillomar_probe_active_pop>(
        {.error = {{{}, "pop_selector", "no relay has answered"}}});
    sessions.open_session_tab({.session = 5, .label = kOffice, .target = kOffice});
    const auto reconnected = connector.reconnect_session_tab(5);
    ASSERT_TRUE(wait_until([&] { return library.calls<call::quillomar_probe_active_pop>().size() > 5; }));
    EXPECT_FALSE(reconnected.isFinished());
    hosts_status = 200;
    hosts_reply = R"({"id":"ada"})";
    accept(6);
    result(reconnected);
    EXPECT_EQ(sessions.tabs()[0].session, 6);
}

TEST_F(ConnectorTest, ATabThatClosesDoesntReconnect) {
    library.answer_always<call::session_disconnect>({});
    accept(5);
    connect(kOffice);
    auto reconnected = connector.reconnect_session_tab(5);
    ASSERT_TRUE(wait_until([&] { return attempts() == 2; }));
    result(sessions.close_session_tab(5));
    EXPECT_FALSE(sessions.is_connecting()) << "even though the attempt is still in progress";
    accept(6);
    result(reconnected);
    EXPECT_TRUE(sessions.tabs().empty());
    EXPECT_EQ(ended().back(), 6);

    accept(7);
    connect(kOffice);
    reconnected = connector.reconnect_session_tab(7);
    ASSERT_TRUE(wait_until([&] { return attempts() == 4; }));
    result(sessions.close_session_tab(7));
    refuse("session", "broken", 2);
    result(reconnected);
    EXPECT_TRUE(failures.empty()) << "the user has closed the tab";
}

TEST_F(ConnectorTest, WaitsUntilTheOldTabOfTheTargetHasClosed) {
    accept(5);
    connect(kOffice);
    auto closed = sessions.close_session_tab(5);
    auto connected = connector.connect_to_target(kOffice);
    QCoreApplication::processEvents();
    EXPECT_EQ(attempts(), 1);
    library.answer<call::session_disconnect>({});
    accept(6);
    EXPECT_EQ(result(connected), Connected);
    ASSERT_EQ(sessions.tabs().size(), 1);
    EXPECT_EQ(sessions.tabs()[0].session, 6);
}

TEST_F(ConnectorTest, ReportsTheFileOfAnUnreadableDeviceKey) {
    library.answer_always<call::trust_use_account>("/home/bob/device.key");
    account.controller_keys.use_account("bob");
    library.answer_always<call::client_identity_load_or_create>(
        {.error = {{bridge::ConnectErrorKind::Identity, "identity_load_failed", "wrong length"}}});
    EXPECT_EQ(connect(kOffice), Stop);
    EXPECT_EQ(std::get<0>(library.calls<call::client_identity_load_or_create>().back()),
              "/home/bob/device.key");
    EXPECT_NE(notice().find("/home/bob/device.key (wrong length)"), std::string::npos);
}

TEST_F(ConnectorTest, FailsWithoutTheAccountsProfile) {
    hosts_status = 503;
    const bridge::AccountSession without_profile{.base_url = server.url(), .access_token = "token"};
    result(account.set_account_session(without_profile, result(account.begin_sign_in())));
    EXPECT_EQ(connect(kOffice), Failed);
    EXPECT_EQ(attempts(), 0u);
}

}  // namespace
}  // namespace quillomar::app::testing

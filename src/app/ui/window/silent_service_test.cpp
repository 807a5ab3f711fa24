#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QElapsedTimer>
#include <QTest>

#include "app/core/testing/browser.h"
#include "app/ui/controls/overlay.h"
#include "app/ui/controls/text_field.h"
#include "app/ui/testing/test_window.h"
#include "base/testing/http_server.h"

namespace quillomar::app::testing {
namespace {

using quillomar::testing::HttpServer;
using ::testing::IsSubsetOf;

/// Time limit for a click. Everything that doesn't wait for the service takes less, even on a busy machine.
/// The app's own timeouts for the service are longer.
constexpr qint64 kTimeoutMs = 8000;

enum class Service {
    Silent,   ///< accepts every request, but never answers
    Listing,  ///< only answers requests for lists
};

/// Presses all buttons while neither the account service nor the client library answers.
class SilentServiceTest : public ::testing::TestWithParam<std::tuple<Page, Service>> {
 protected:
    using ButtonPath = std::vector<QString>;  ///< the buttons that open the current dialog or popover

    void SetUp() override {
        test_.library.answer_always<call::account_save_session>({});
        test_.library.answer_always<call::client_identity_load>(
            {.identity = {{.secret_key = {}, .public_key = {}, .device_id = kId, .key_path = {}}}});
        if (service_is(Service::Silent)) return;
        test_.library.answer_always<call::account_register_device>({});
        test_.library.answer_always<call::client_identity_load_or_create>({});
        bridge::DeviceListItem studio;
        studio.id = studio.hostname = "Studio";
        studio.os = "macos";
        studio.palvenor_id = kKey;
        studio.connectable_host_id = kKey;
        studio.can_connect = studio.host_online = true;
        test_.library.answer_always<call::account_list_devices>({.devices = {studio}});
        test_.library.answer_always<call::controller_hardware_status>(
            {.available = true, .reason = "available", .backend = "chip", .detail = ""});
        bridge::ControllerKeySummary key;
        key.controller_raw_pubkey_hex = kKey;
        test_.library.answer_always<call::trust_local_status>(
            {.status = {{.has_controller_key = true, .controller_key = key}}});
    }

    static bool service_is(Service service) { return std::get<Service>(GetParam()) == service; }

    /// Presses all buttons there, and all buttons in the dialogs and popovers that they open.
    void press_all(const ButtonPath& path) {
        navigate_to(path);
        if (service_is(Service::Listing) && path.empty()) wait_until([&] { return !is_loading(); });
        for (const auto& [name, button] : buttons()) {
            navigate_to(path);
            if (!press(name) || path.size() == 2 || open_overlays() <= path.size()) continue;
            ButtonPath longer_path = path;
            longer_path.push_back(name);
            press_all(longer_path);
        }
    }

    int pressed = 0;
    std::vector<std::string> unresponsive;  ///< buttons that haven't changed the window

 private:
    bool is_loading() const {
        return test_.app.device_list.loading() || test_.app.trust_center.state().loading ||
               test_.app.sub_accounts.busy();
    }
    static Page page() { return std::get<Page>(GetParam()); }
    static bool needs_account() { return page() != Page::Connect && page() != Page::SignIn; }

    void navigate_to(const ButtonPath& path) {
        while (test_.app.navigator.question()) test_.app.navigator.answer(false);
        for (Overlay* const overlay : test_.window.findChildren<Overlay*>()) overlay->close_with();
        if (needs_account() && !test_.app.account.session()) {
            const bridge::AccountSession ada{.base_url = service_.url(),
                                             .access_token = "token",
                                             .user = {{.id = "ada",
                                                       .email = "ada@example.com",
                                                       .display_name = "Ada",
                                                       .tenant_role = "OWNER"}}};
            result(test_.app.account.set_account_session(ada, result(test_.app.account.begin_sign_in())));
        }
        test_.app.navigator.show(needs_account() ? Page::Home : Page::Connect);
        test_.app.navigator.show(page());
        test_.process_pending_events();
        for (const QString& name : path) press(name);
    }

    std::size_t open_overlays() const {
        return static_cast<std::size_t>(
            std::ranges::count_if(test_.window.findChildren<Overlay*>(), &QWidget::isVisible));
    }

    /// Returns the buttons that can be pressed: those of the open dialog or popover, or else those of the
    /// page.
    std::vector<std::pair<QString, QAbstractButton*>> buttons() const {
        const QWidget* place = &test_.window;
        for (const Overlay* const overlay : test_.window.findChildren<Overlay*>())
            if (overlay->isVisible()) place = overlay;
        std::vector<std::pair<QString, QAbstractButton*>> all;
        for (QAbstractButton* const button : place->findChildren<QAbstractButton*>()) {
            if (button->isVisible() && button->isEnabled() &&
                button->cursor().shape() == Qt::PointingHandCursor)
                all.emplace_back(button->objectName() + " \"" + button->text() + "\"", button);
        }
        return all;
    }

    void fill_fields() {
        for (MacTextField* const field : test_.window.findChildren<MacTextField*>()) {
            if (field->isVisible() && field->isEnabled() && !field->isReadOnly() && field->text().isEmpty())
                QTest::keyClicks(field, field->objectName().contains("email") ? "ada@example.com" : "384192");
        }
        test_.process_pending_events();
    }

    /// Returns false if the button no longer exists or can't be pressed.
    bool press(const QString& name) {
        fill_fields();
        wait_until([&] { return !test_.app.navigator.ignores_clicks(); });
        const auto all = buttons();
        const auto found = std::ranges::find(all, name, [](const auto& one) { return one.first; });
        if (found == all.end()) return false;
        const std::string pressed_name = found->second->objectName().toStdString();
        const QImage before = test_.window.grab().toImage();
        QElapsedTimer time;
        time.start();
        QTest::mouseClick(found->second, Qt::LeftButton);
        test_.process_pending_events();
        EXPECT_LT(time.elapsed(), kTimeoutMs) << name.toStdString();
        ++pressed;
        if (test_.window.grab().toImage() == before) unresponsive.push_back(pressed_name);
        return true;
    }

    HttpServer::Answer answer(const HttpServer::Request& request) const {
        if (service_is(Service::Silent) || request.method != "GET") return {.never = true};
        if (request.target.starts_with("/api/me/device-grants"))
            return {.body = R"({"items":[{"request_id":"1","device_label":"desk","status":"PENDING",)"
                            R"("device_pubkey":")" +
                            kKey + "\"}]}"};
        if (request.target.starts_with("/api/sub-accounts"))
            return {.body = R"({"items":[{"id":"jonas","email":"jonas@example.com","displayName":"Jonas",)"
                            R"("role":"VIEWER","tenantRole":"VIEWER","status":"ACTIVE","depth":1}]})"};
        return {.body = R"({"items":[]})"};
    }

    const std::string kId = std::string(32, 'a'), kKey = std::string(64, 'b');
    const Browser browser_;
    HttpServer service_{[this](const HttpServer::Request& request) { return answer(request); }};
    TestWindow test_;
};

TEST_P(SilentServiceTest, EveryButtonReactsVisibly) {
    press_all({});
    EXPECT_GT(pressed, 0);
    if (service_is(Service::Listing)) return;  // the service may have answered already
    // Without a daemon, these two have nothing to wait for.
    EXPECT_THAT(unresponsive, IsSubsetOf({"host-recheck", "host-register"}));
}

INSTANTIATE_TEST_SUITE_P(Pages, SilentServiceTest,
                         ::testing::Combine(::testing::Values(Page::Connect, Page::SignIn, Page::Home,
                                                              Page::TrustCenter, Page::HostSettings,
                                                              Page::Settings),
                                            ::testing::Values(Service::Silent, Service::Listing)));

}  // namespace
}  // namespace quillomar::app::testing

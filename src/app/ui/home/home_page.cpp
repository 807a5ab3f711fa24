#include "app/ui/home/home_page.h"

#include <QGuiApplication>
#include <QScreen>
#include <QShortcut>

#include "app/core/hosting/host_texts.h"
#include "app/core/session/adaptive_resolution.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/window_class.h"
#include "app/ui/home/devices_page.h"
#include "app/ui/home/home_top_bar.h"
#include "app/ui/home/left_rail.h"
#include "app/ui/home/pull_to_refresh.h"

namespace quillomar::app {
namespace {

constexpr Text kLoginNotSaved{
    u"This login could not be saved on this device, so you would have to sign in again after a restart. Details: %1",
    u"本次登录未能保存到本机，重启后需要重新登录。详情：%1",
    u"本次登入未能儲存到本機，重新啟動後需要再次登入。詳情：%1"};

constexpr Text kHostNotReachable{u"Other computers can't connect to this one yet. %1",
                                 u"其他电脑暂时无法连接本机。%1", u"其他電腦暫時無法連線到本機。%1"};

constexpr int kEdge = 18;
constexpr int kSpacing = 14;
constexpr int kMaxWidth = 1600;
constexpr int kMaxColumnWidth = 900;

constexpr std::chrono::milliseconds kReloadInterval = std::chrono::minutes(1);
/// Short, because the network may become available only after the app has started.
constexpr std::chrono::milliseconds kRetryInterval = std::chrono::seconds(5);

}  // namespace

HomePage::HomePage(App& app, QWidget* messages, QWidget* this_device, QWidget* status_bar)
    : app_(app),
      panels_(new QBoxLayout(QBoxLayout::LeftToRight)),
      content_(column({messages, panels_, kStretch})),
      body_(new ScrollArea(make_widget(content_))),
      pull_(new PullToRefresh(body_)),
      notice_(new StatusStrip("home-notice")),
      status_bar_(status_bar) {
    panels_->setSpacing(kSpacing);
    for (QWidget* const panel : {this_device, static_cast<QWidget*>(new DevicesPage(app))}) {
        panel->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
        panels_->addWidget(panel, 0, Qt::AlignTop);
    }
    setLayout(
        row({new LeftRail(app, LeftRailDest::Home),
             stretched(column({new HomeTopBar(app.account), stretched(body_), notice_, status_bar_}))}));

    const auto reload = [this] { app_.device_list.load_device_list(); };
    connect(pull_, &PullToRefresh::pulled, this, reload);
    connect(new QShortcut(QKeySequence::Refresh, this), &QShortcut::activated, this, reload);
    connect(&app.device_list, &DeviceList::changed, this, &HomePage::refresh);
    connect(&app.account, &AccountSessionManager::changed, this, &HomePage::refresh);
    connect(&app.registration, &Registration::changed, this, &HomePage::refresh);
    connect(&app.this_computer, &ThisComputer::changed, this, &HomePage::refresh);
    connect(&app.transmit_resolution, &TransmitResolutionStore::changed, this,
            &HomePage::update_first_frame_size);
    reload_.setInterval(kReloadInterval);
    connect(&reload_, &QTimer::timeout, &app.device_list, &DeviceList::refresh_in_background);
    connect(qGuiApp, &QGuiApplication::applicationStateChanged, this, [this](Qt::ApplicationState state) {
        if (state == Qt::ApplicationActive && isVisible()) app_.device_list.refresh_in_background();
    });
    app.controller_capability.controller_hardware_status_cached();
    reload();
    refresh();
}

void HomePage::refresh() {
    if (!app_.device_list.loading()) pull_->end();
    const auto interval = app_.device_list.error().empty() ? kReloadInterval : kRetryInterval;
    if (interval != reload_.intervalAsDuration()) reload_.setInterval(interval);
    const auto urgent = notice();
    if (urgent) notice_->set_items({*urgent});
    notice_->setVisible(urgent.has_value());
    status_bar_->setVisible(!urgent);
}

void HomePage::showEvent(QShowEvent*) {
    reload_.start();
    app_.device_list.refresh_in_background();
}

void HomePage::hideEvent(QHideEvent*) { reload_.stop(); }

void HomePage::changeEvent(QEvent* event) {
    QWidget::changeEvent(event);
    if (event->type() == QEvent::LanguageChange) refresh();
}

/// Returns the most important notice.
std::optional<StatusStripItem> HomePage::notice() const {
    const DeviceList& list = app_.device_list;
    if (!list.error().empty()) return StatusStripItem{MacStatusKind::Error, list.error()};
    if (app_.account.signing_out()) return StatusStripItem{MacStatusKind::Pending, kSigningOut};
    if (const auto& why = app_.account.session_save_error())
        return StatusStripItem{MacStatusKind::Warn, {kLoginNotSaved, {why->to_string()}}};
    if (!list.registration_notice().empty())
        return StatusStripItem{MacStatusKind::Warn, list.registration_notice()};
    const auto& service = app_.this_computer.service();
    const std::string& error = app_.registration.host().error;
    const bool is_foreign = error == "ownership_conflict";  // devices of the other account can connect
    if (service && service->installed && !error.empty() && !is_foreign)
        return StatusStripItem{MacStatusKind::Warn,
                               {kHostNotReachable, {host_registration_error_text(error).to_string()}}};
    return std::nullopt;
}

void HomePage::resizeEvent(QResizeEvent*) {
    const bool wide = window_class_for_width(width()) == QuillomarWindowClass::Desktop;
    panels_->setDirection(wide ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom);
    panels_->setStretch(0, wide ? 5 : 0);
    panels_->setStretch(1, wide ? 7 : 0);
    const int spare = body_->width() - 2 * kEdge - (wide ? kMaxWidth : kMaxColumnWidth);
    const int side = kEdge + std::max(0, spare / 2);
    content_->setContentsMargins(side, kEdge, side, kEdge);
    update_first_frame_size();
}

/// Sets the size of a new session's first video frame. Sessions open in full screen, so a frame of that size
/// doesn't have to be replaced by a sharper one.
void HomePage::update_first_frame_size() {
    const bool fits = app_.transmit_resolution.mode() == TransmitResolutionMode::Auto;
    app_.connector.dialer.view_size =
        fits ? first_picture_size(screen()->size(), devicePixelRatioF()) : QSizeF();
}

}  // namespace quillomar::app

#include "app/ui/session/sessions_page.h"

#include <QPainter>

#include "app/core/common/common_texts.h"
#include "app/core/common/coroutine.h"
#include "app/core/files/pull_queue.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/controls/panel_state.h"
#include "app/ui/session/remote_session_view.h"
#include "app/ui/session/session_tabs_bar.h"
#include "app/ui/theme/palette.h"

namespace quillomar::app {
namespace {

constexpr Text kNoSessions{u"No active sessions", u"没有正在进行的会话", u"沒有進行中的工作階段"};
constexpr Text kDownloadsStopped{u"The download from %1 was stopped. Missing files: %2",
                                 u"从 %1 的拉取已停止，还缺 %2 个文件。",
                                 u"從 %1 的下載已停止，還缺 %2 個檔案。"};
constexpr Text kDownloadStopped{u"The download from %1 was stopped. Files are missing.",
                                u"从 %1 的拉取已停止，文件不完整。", u"從 %1 的下載已停止，檔案不完整。"};

}  // namespace

SessionsPage::SessionsPage(App& app)
    : app_(app), tabs_bar_(new SessionTabsBar(app)), shown_(new QStackedLayout) {
    auto* const home = new MacButton("sessions-empty-home", kHome, MacButtonVariant::Accent);
    home->setAccessibleDescription(LocalizedText(kNoSessions).to_string());
    empty_ = new PanelStateView("display", kNoSessions, {}, home);
    setLayout(column({tabs_bar_, stretched(shown_)}));
    shown_->addWidget(empty_);  // after setLayout(), otherwise it would open as a window
    // the previously active session has ended on its own
    if (!app.sessions.active()) app.sessions.select_session_index(0);
    connect(home, &MacButton::clicked, this, &SessionsPage::leave);
    connect(tabs_bar_, &SessionTabsBar::home_pressed, this, &SessionsPage::leave);
    connect(tabs_bar_, &SessionTabsBar::close_pressed, this, &SessionsPage::close);
    connect(&app.sessions, &SessionRegistry::changed, this, &SessionsPage::refresh);
    connect(&app.remote_sessions, &RemoteSessions::full_view_changed, this, &SessionsPage::refresh);
    refresh();
}

void SessionsPage::refresh() {
    const auto& tabs = app_.sessions.tabs();
    for (const SessionTab& tab : tabs) {
        RemoteSessionView*& view = views_[tab.id];
        if (view) continue;
        view = new RemoteSessionView(app_, tab.id);
        connect(view, &RemoteSessionView::close_pressed, this, [this, id = tab.id] { close(id); });
        shown_->addWidget(view);
    }
    const SessionTab* const active = app_.sessions.active();
    shown_->setCurrentWidget(active ? views_[active->id] : empty_);
    std::erase_if(views_, [&](const auto& entry) {
        if (app_.sessions.find(entry.first)) return false;
        entry.second->deleteLater();  // not now, because its own button may have caused this call
        return true;
    });
    tabs_bar_->setVisible(!app_.remote_sessions.full_view());
}

void SessionsPage::leave() { app_.navigator.leave(Page::Sessions); }

void SessionsPage::report_missing_files(std::int64_t tab) {
    if (!app_.sessions.find(tab)) return;
    const RemoteSession& session = app_.remote_sessions.of(tab);
    const auto* const downloads = session.findChild<PullQueue*>();
    if (!downloads) return;
    const std::size_t missing = downloads->unfinished();
    // While folders are being listed, the number of files isn't known yet.
    const LocalizedText text =
        downloads->pulling() ? LocalizedText(kDownloadStopped, {session.label()})
                             : LocalizedText(kDownloadsStopped, {session.label(), QString::number(missing)});
    if (downloads->pulling() || missing > 0)
        app_.navigator.show_notice({.text = text, .time = std::chrono::seconds(10)});
}

QFuture<void> SessionsPage::close(std::int64_t tab) {
    report_missing_files(tab);
    co_await app_.sessions.close_session_tab(tab);
    if (isVisible() && app_.sessions.tabs().empty()) leave();
}

void SessionsPage::paintEvent(QPaintEvent*) {
    QPainter(this).fillRect(rect(), app_palette().window_background);
}

}  // namespace quillomar::app

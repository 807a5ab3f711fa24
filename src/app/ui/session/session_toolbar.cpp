#include "app/ui/session/session_toolbar.h"

#include <QPainter>

#include "app/core/common/coroutine.h"
#include "app/ui/controls/common_widgets.h"
#include "app/ui/controls/horizontal_scroll_area.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/popover.h"
#include "app/ui/session/session_menu_row.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr Text kQuality{u"Quality", u"画质", u"畫質"};
constexpr Text kFiles{u"Files", u"文件", u"檔案"};
constexpr Text kDiagnostics{u"Diagnostics", u"诊断", u"診斷"};
constexpr Text kReport{u"Report", u"报告问题", u"回報問題"};
constexpr Text kSound{u"Sound", u"声音", u"聲音"};
constexpr Text kMuted{u"Muted", u"已静音", u"已靜音"};
constexpr Text kFullscreen{u"Fullscreen", u"全屏", u"全螢幕"};
constexpr Text kDisconnect{u"Disconnect", u"断开连接", u"中斷連線"};
constexpr Text kDisconnecting{u"Disconnecting…", u"正在断开…", u"正在中斷…"};
constexpr Text kMore{u"More", u"更多", u"更多"};

class Separator : public QWidget {
 public:
    Separator() { setFixedSize(2 * kMiddle + 1, 18); }

 protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.fillRect(QRectF(kMiddle, 0, hairline(painter), height()), kMediaEdge);
    }

 private:
    static constexpr int kMiddle = 6;
};

}  // namespace

SessionToolbar::SessionToolbar(const RemoteSession& session)
    : settings_(
          add("toolbar-quality", "sliders", kQuality, &SessionToolbar::settings_pressed, Compact::Visible)),
      more_(new ToolbarButton("toolbar-more", "three-dots", kMore)),
      files_(add("toolbar-files", "folder", kFiles, &SessionToolbar::files_pressed)),
      diagnostics_(
          add("toolbar-diagnostics", "heart-pulse", kDiagnostics, &SessionToolbar::diagnostics_pressed)),
      report_(add("toolbar-report", "bug", kReport, &SessionToolbar::report_pressed)),
      sound_(add("toolbar-sound", "volume-up", kSound, &SessionToolbar::sound_pressed, Compact::Visible)),
      fullscreen_(add("toolbar-fullscreen", "fullscreen", kFullscreen, &SessionToolbar::fullscreen_pressed)),
      disconnect_(add("toolbar-disconnect", "plug", kDisconnect, &SessionToolbar::disconnect_pressed,
                      Compact::Visible, ToolbarButton::Kind::Danger)) {
    constexpr int kMinTitleWidth = 80, kMaxTitleWidth = 240, kLinesOfTitle = 2;
    auto* const title = new Label("toolbar-title", LocalizedText(session.label()), kStrong, kMediaForeground);
    title->set_lines(kLinesOfTitle);
    title->setMinimumWidth(std::min(kMinTitleWidth, title->sizeHint().width()));
    title->setMaximumWidth(std::min(kMaxTitleWidth, title->sizeHint().width()));
    auto* const chip = new LinkStateChip(session);
    auto *const before_sound = new Separator, *const before_disconnect = new Separator;
    only_when_wide_ = {title, chip, before_sound, before_disconnect};

    row_ = row({settings_, more_, files_, diagnostics_, report_, before_sound, sound_, fullscreen_});
    // In a narrow window, the title and the state become shorter first. Then the other buttons can be
    // scrolled. The button for disconnecting is always visible.
    setLayout(row({new AppLogo(18), 12, stretched(title), 10, stretched(chip), 12,
                   new HorizontalScrollArea(make_widget(row_)), before_disconnect, 2, disconnect_},
                  {2, 0, 0, 0}));
    setFixedHeight(42);
    more_->hide();
    more_->set_label_shown(false);
    connect(more_, &ToolbarButton::clicked, this, &SessionToolbar::open_more_menu);
}

ToolbarButton* SessionToolbar::add(const char* name, const char* icon, const Text& label,
                                   void (SessionToolbar::*pressed)(), Compact compact,
                                   ToolbarButton::Kind kind) {
    auto* const button = new ToolbarButton(name, icon, label, kind);
    connect(button, &ToolbarButton::clicked, this, pressed);
    buttons_.push_back(button);
    if (compact == Compact::InMenu) in_menu_.push_back(button);
    return button;
}

void SessionToolbar::show_state(const State& state) {
    settings_->set_active(state.settings);
    files_->set_active(state.files);
    files_->set_icon(state.files ? "folder2-open" : "folder");
    diagnostics_->set_active(state.diagnostics);
    diagnostics_->set_icon(state.diagnostics ? "heart-pulse-fill" : "heart-pulse");
    sound_->set_active(!state.muted);
    sound_->set_icon(state.muted ? "volume-mute" : "volume-up");
    sound_->set_text(state.muted ? kMuted : kSound);
    fullscreen_->set_active(state.full_view);
    fullscreen_->set_icon(state.full_view ? "fullscreen-exit" : "fullscreen");
    more_->set_active(state.files || state.diagnostics || state.full_view);
    disconnect_->set_text(state.disconnecting ? kDisconnecting : kDisconnect);
    disconnect_->setEnabled(!state.disconnecting);
}

void SessionToolbar::adapt_to_width(int width, bool compact) {
    more_->setVisible(compact);
    for (QWidget* const widget : only_when_wide_) widget->setVisible(!compact);
    for (ToolbarButton* const button : in_menu_) button->setVisible(!compact);
    row_->setSpacing(compact ? 2 : 4);
    const auto show_labels = [this](bool shown) {
        for (ToolbarButton* const button : buttons_) button->set_label_shown(shown);
    };
    show_labels(!compact);
    const int others = layout()->minimumSize().width();  // the buttons in the scrollable row don't count
    if (others + row_->sizeHint().width() + 2 * HorizontalScrollArea::kMargin > width) show_labels(false);
}

QFuture<void> SessionToolbar::open_more_menu() {
    constexpr int kWidth = 200;
    QVBoxLayout* const rows = column({}, {5, 5, 5, 5});
    for (ToolbarButton* const button : in_menu_) {
        auto* const item = new SessionMenuRow("more-" + button->objectName(), button->icon(),
                                              LocalizedText(button->text()), button->active());
        connect(item, &SessionMenuRow::clicked, item,
                [item, button] { close_overlay(item, QVariant::fromValue<QObject*>(button)); });
        rows->addWidget(item);
    }
    const QVariant chosen =
        co_await show_popover(more_, kWidth, make_widget(rows, "toolbar-menu"), PopoverBackground::Media);
    if (auto* const button = qobject_cast<ToolbarButton*>(chosen.value<QObject*>())) button->click();
}

}  // namespace quillomar::app

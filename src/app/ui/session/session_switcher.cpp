#include "app/ui/session/session_switcher.h"

#include <QPainter>
#include <cmath>

#include "app/core/common/coroutine.h"
#include "app/core/common/device_os.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/popover.h"
#include "app/ui/controls/tooltip.h"
#include "app/ui/session/session_switcher_entries.h"
#include "app/ui/session/toolbar_button.h"
#include "app/ui/theme/drawing.h"
#include "app/ui/theme/glyphs.h"

namespace quillomar::app {
namespace {

constexpr Text kSwitchSession{u"Switch session", u"切换会话", u"切換工作階段"};

constexpr int kHeight = 30, kEdge = 12, kLogo = 14, kGap = 8, kArrow = 10;
constexpr double kMaxLabelWidth = 260;

}  // namespace

SessionSwitcher::SessionSwitcher(SessionRegistry& sessions)
    : ClickableWidget("fullscreen-session-switcher", {}, kHeight / 2.0), sessions_(sessions) {
    set_tooltip(this, kSwitchSession);
    connect(&sessions, &SessionRegistry::changed, this, &SessionSwitcher::refresh);
    connect(this, &QAbstractButton::clicked, this, &SessionSwitcher::open);
    refresh();
}

void SessionSwitcher::refresh() {
    if (const SessionTab* const active = sessions_.active()) set_text(LocalizedText(active->label));
    update();
}

QFuture<void> SessionSwitcher::open() {
    constexpr int kWidth = 280;
    std::vector<LayoutItem> entries;
    for (QWidget* const entry : build_session_switcher_entries(sessions_)) entries.emplace_back(entry);
    QWidget* const menu = make_widget(column(entries, QMargins(5, 5, 5, 5)));
    const QVariant chosen = co_await show_popover(this, kWidth, menu, PopoverBackground::Media);
    if (chosen.isValid()) sessions_.select_session_index(chosen.toInt());
}

QSize SessionSwitcher::sizeHint() const {
    const double label = std::min(text_width(text(), kStrong), kMaxLabelWidth);
    return {static_cast<int>(std::ceil(kEdge + kLogo + kGap + label + kGap + kArrow + kEdge)), kHeight};
}

void SessionSwitcher::paintEvent(QPaintEvent*) {
    const SessionTab* const active = sessions_.active();
    if (!active) return;
    QPainter painter(this);
    draw_box(painter, rect(), kHeight / 2.0, faded(kMediaFill, 0.9), kMediaEdge);
    draw_box(painter, rect(), kHeight / 2.0, faded(Qt::white, 0.08 * hover() + 0.06 * press()));
    draw_platform_logo(painter, QRectF(kEdge, 0, kLogo, height()), device_os_from_platform(active->platform),
                       kMediaForeground);
    const int left = kEdge + kLogo + kGap;
    const int arrow = width() - kEdge - kArrow;
    draw_text(painter, QRectF(left, 0, arrow - kGap - left, height()), text(), kStrong, kMediaForeground);
    draw_icon(painter, QRectF(arrow, 0, kArrow, height()), "chevron-down", kArrow, kMediaForeground);
}

}  // namespace quillomar::app

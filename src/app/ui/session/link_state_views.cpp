#include "app/ui/session/link_state_views.h"

#include <QEvent>
#include <QPainter>
#include <cmath>
#include <utility>

#include "app/core/session/session_figures.h"
#include "app/ui/session/toolbar_button.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr double kDot = 6;
constexpr TextStyle kStateType{11, kSemibold};
constexpr TextStyle kFigures{10.5, 400, true};

}  // namespace

MacStatusKind link_state_kind(SessionLinkState state) {
    switch (state) {
        case SessionLinkState::Connected: return MacStatusKind::Ok;
        case SessionLinkState::Fault: return MacStatusKind::Warn;
        case SessionLinkState::Lost: return MacStatusKind::Error;
        case SessionLinkState::Connecting:
        case SessionLinkState::Reconnecting: return MacStatusKind::Pending;
    }
    std::unreachable();
}

LinkStateChip::LinkStateChip(const RemoteSession& session) : session_(session) {
    setObjectName("link-state-chip");
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    connect(&session, &RemoteSession::changed, this, &LinkStateChip::refresh);
    refresh();
}

void LinkStateChip::refresh() {
    const auto& stats = session_.statistics();
    figures_ = stats ? format_short_statistics(*stats, session_.rates()) : QString();
    const QString state = LocalizedText(link_state_text(session_.link.state())).to_string();
    const QString description = figures_.isEmpty() ? state : state + " " + figures_;
    if (description == accessibleName()) return;
    setAccessibleName(description);
    updateGeometry();
    update();
}

void LinkStateChip::changeEvent(QEvent* event) {
    QWidget::changeEvent(event);
    if (event->type() == QEvent::LanguageChange) refresh();
}

constexpr double kChipEdge = 9, kChipGap = 6;

QSize LinkStateChip::minimumSizeHint() const {
    const double state =
        text_width(LocalizedText(link_state_text(session_.link.state())).to_string(), kStateType);
    return {static_cast<int>(std::ceil(kChipEdge + kDot + kChipGap + state + kChipEdge)) + 1, 22};
}

/// Reserves space for larger numbers, so that the toolbar doesn't move when they change.
QSize LinkStateChip::sizeHint() const {
    const double figures = text_width("000 fps · 000 ms", kFigures);
    return minimumSizeHint() + QSize(static_cast<int>(std::ceil(kChipGap + figures)), 0);
}

void LinkStateChip::paintEvent(QPaintEvent*) {
    const QString state = LocalizedText(link_state_text(session_.link.state())).to_string();
    QPainter painter(this);
    draw_box(painter, rect(), height() / 2.0, QColor(255, 255, 255, 0x17));
    draw_status_dot(painter, {kChipEdge, (height() - kDot) / 2, kDot, kDot},
                    status_dot_style(link_state_kind(session_.link.state())));
    const double left = kChipEdge + kDot + kChipGap;
    const double right = width() - kChipEdge;
    draw_text(painter, QRectF(left, 0, right - left, height()), state, kStateType, kMediaForeground);
    const double figures = left + text_width(state, kStateType) + kChipGap;
    if (figures + text_width(figures_, kFigures) <= right)
        draw_text(painter, QRectF(figures, 0, right - figures, height()), figures_, kFigures,
                  kMediaDimForeground);
}

SessionLinkStrip::SessionLinkStrip(const RemoteSession& session) : session_(session) {
    setObjectName("session-link-strip");
    setAttribute(Qt::WA_OpaquePaintEvent);
    setFixedHeight(28);
    connect(&session, &RemoteSession::changed, this, &SessionLinkStrip::refresh);
    refresh();
}

void SessionLinkStrip::refresh() {
    status_ = session_.link.status_text().to_string();
    const QString description = status_ + " · " + session_.label();
    if (description == accessibleName()) return;
    setAccessibleName(description);
    update();
}

void SessionLinkStrip::changeEvent(QEvent* event) {
    QWidget::changeEvent(event);
    if (event->type() == QEvent::LanguageChange) refresh();
}

void SessionLinkStrip::paintEvent(QPaintEvent*) {
    constexpr double kEdge = 14, kGap = 6, kAround = 8;
    constexpr TextStyle kLabel{11, 400, true};
    const QString between = QStringLiteral("·");
    QPainter painter(this);
    painter.fillRect(rect(), QColor(0x1B, 0x1B, 0x1D));
    painter.fillRect(QRectF(0, 0, width(), hairline(painter)), kMediaEdge);
    draw_status_dot(painter, {kEdge, (height() - kDot) / 2, kDot, kDot},
                    status_dot_style(link_state_kind(session_.link.state())));

    // The name gets up to a third of the width, and the status the rest.
    const double left = kEdge + kDot + kGap;
    const double dot = 2 * kAround + text_width(between, kCaption);
    const double room = width() - kEdge - left - dot;
    const double name = std::min(text_width(session_.label(), kLabel) + 1, room / 3);
    const double status = std::min(text_width(status_, kCaption) + 1, room - name);
    const auto draw = [&](double x, double wide, const QString& text, const TextStyle& type,
                          const QColor& colour) {
        draw_text(painter, QRectF(x, 0, wide, height()), text, type, colour);
    };
    draw(left, status, status_, kCaption, kMediaForeground);
    draw(left + status + kAround, dot, between, kCaption, QColor(255, 255, 255, 0x4D));
    draw(left + status + dot, name, session_.label(), kLabel, kMediaDimForeground);
}

}  // namespace quillomar::app

#include "app/ui/session/remote_video_view.h"

#include <libyuv.h>

#include <QScreen>
#include <QShowEvent>

#include "app/shell/video_textures.h"
#include "app/ui/controls/overlay.h"
#include "app/ui/theme/drawing.h"
#include "base/parallel_for.h"

namespace quillomar::app {
namespace {

constexpr Text kWaiting{u"Waiting for remote screen…", u"正在等待远程画面…", u"正在等待遠端畫面…"};

constexpr QColor kBackground{0x10, 0x12, 0x16}, kForeground{255, 255, 255, 130};
constexpr QColor kVeil{0, 0, 0, 110};
constexpr int kIcon = 34, kGap = 10;
constexpr std::size_t kMinRowsPerThread = 64;  // minimum number of rows that a thread scales

QSize size_of(const platform::PixelBuffer& picture) {
    return {static_cast<int>(picture.width), static_cast<int>(picture.height)};
}

/// Scales some rows of a video frame. libyuv computes each pixel from the nearest two by two pixels, so thin
/// lines would vanish from a much smaller frame. Such a frame is first made larger than needed and then
/// halved, which is exact.
void scale_rows(const QImage& from, int first, int last, QImage& to) {
    int times = 1;
    while (3 * times * to.width() < 2 * from.width()) times *= 2;
    const auto enlarged = [&](int factor) {
        if (factor > 1) return QImage(to.width() * factor, (last - first) * factor, to.format());
        const auto stride = to.bytesPerLine();
        return QImage(to.bits() + stride * first, to.width(), last - first, stride, to.format());
    };
    QImage rows = enlarged(times);
    const int stride = static_cast<int>(rows.bytesPerLine());
    libyuv::ARGBScaleClip(from.constBits(), static_cast<int>(from.bytesPerLine()), from.width(),
                          from.height(), rows.bits() - std::ptrdiff_t{stride} * first * times, stride,
                          rows.width(), to.height() * times, 0, first * times, rows.width(), rows.height(),
                          libyuv::kFilterBox);
    while (times > 1) {
        QImage half = enlarged(times /= 2);
        libyuv::ARGBScale(rows.constBits(), static_cast<int>(rows.bytesPerLine()), rows.width(),
                          rows.height(), half.bits(), static_cast<int>(half.bytesPerLine()), half.width(),
                          half.height(), libyuv::kFilterBox);
        rows = half;
    }
}

}  // namespace

RemoteVideoView::RemoteVideoView(RemoteSession& session) : session_(session) {
    setObjectName("remote-video");
    setAccessibleName(session.label());
    setAttribute(Qt::WA_OpaquePaintEvent);
    setMouseTracking(true);
    setFocusPolicy(Qt::StrongFocus);
    setContextMenuPolicy(Qt::PreventContextMenu);
    connect(&session, &RemoteSession::frame_available, this, qOverload<>(&QWidget::update));
    connect(&session, &RemoteSession::changed, this, &RemoteVideoView::refresh);
    connect(&session, &RemoteSession::first_frame_available, this, &RemoteVideoView::report_view_size);
}

QRect RemoteVideoView::placed_frame() const { return place(session_.frame_size()); }

/// Places a video frame at whole device pixels. This is sharper, and painting takes half the time.
QRect RemoteVideoView::place(QSize frame) const {
    const double ratio = devicePixelRatioF();
    const QRectF placed = place_remote_frame(size(), frame, session_.view_mode());
    return QRectF(placed.topLeft() * ratio, placed.size() * ratio).toRect();
}

bool RemoteVideoView::is_live() const {
    return session_.link.state() == SessionLinkState::Connected && !session_.is_ending();
}

/// Reports immediately that the user has returned to the window, because they may want to paste something
/// that they have copied elsewhere.
bool RemoteVideoView::event(QEvent* event) {
    if (event->type() == QEvent::WindowActivate) session_.set_away(false);
    return QWidget::event(event);
}

/// Prevents Tab from moving the focus, because the key is sent to the remote computer.
bool RemoteVideoView::focusNextPrevChild(bool) { return false; }

void RemoteVideoView::showEvent(QShowEvent* event) {
    if (event->spontaneous()) return session_.set_away(false);
    session_.set_shown(true);
    // Otherwise the user would type into this session while a dialog of another page is open above it.
    Overlay::focus_below(this);
}

void RemoteVideoView::hideEvent(QHideEvent* event) {
    if (event->spontaneous()) return session_.set_away(true);
    session_.set_shown(false);
}

void RemoteVideoView::resizeEvent(QResizeEvent*) { report_view_size(); }

/// Reports the size in which the video is shown. Before the first video frame, this is the size of the
/// screen, because the session will open in full screen.
void RemoteVideoView::report_view_size() {
    session_.update_view_size(session_.frame() ? size() : screen()->size(), devicePixelRatioF());
}

/// Repaints the view only if something visible has changed, because painting takes longer than comparing.
void RemoteVideoView::refresh() {
    const auto picture_before = shown_.bgra;
    const VisibleState before = std::exchange(visible_state_, VisibleState{placed_frame(), notice()});
    take_newest();
    if (shown_.bgra != picture_before || visible_state_ != before) update();
}

void RemoteVideoView::take_newest() {
    const auto newest = shell::take_newest(session_.texture());
    if (newest.bgra && session_.has_expected_size(size_of(newest))) shown_ = newest;
}

/// Returns the reason why the video is frozen, or an empty string if it isn't.
QString RemoteVideoView::notice() const {
    const SessionLinkState state = session_.link.state();
    const bool is_frozen = state == SessionLinkState::Reconnecting || state == SessionLinkState::Lost;
    return is_frozen ? session_.link.status_text().to_string() : QString();
}

void RemoteVideoView::paintEvent(QPaintEvent*) {
    take_newest();
    QPainter painter(this);
    if (shown_.bgra) {
        paint_frame(painter);
    } else {
        paint_placeholder(painter);
    }
    if (const QString text = notice(); !text.isEmpty()) paint_notice(painter, text);
}

void RemoteVideoView::paint_frame(QPainter& painter) {
    const double ratio = devicePixelRatioF();
    const QRect target = place(size_of(shown_));
    painter.save();
    painter.scale(1 / ratio, 1 / ratio);
    painter.drawImage(target.topLeft(), frame_scaled_to(target.size()));
    for (const QRect& border : QRegion(QRect(QPoint(), size() * ratio)) - target)
        painter.fillRect(border, kBackground);
    painter.restore();
}

QImage RemoteVideoView::frame_scaled_to(QSize size) {
    const QSize whole = size_of(shown_);
    QImage picture(shown_.bgra->data(), whole.width(), whole.height(), 4 * whole.width(),
                   QImage::Format_RGB32);
    if (size == whole) return picture;
    if (scaled_.size() != size) {
        scaled_ = QImage(size, QImage::Format_RGB32);
        scaled_from_.reset();
    }
    if (std::exchange(scaled_from_, shown_.bgra) != shown_.bgra) {
        base::parallel_for(static_cast<std::size_t>(size.height()), kMinRowsPerThread,
                           [&](std::size_t first, std::size_t last) {
                               scale_rows(picture, static_cast<int>(first), static_cast<int>(last), scaled_);
                           });
    }
    return scaled_;
}

void RemoteVideoView::paint_placeholder(QPainter& painter) {
    painter.fillRect(rect(), kBackground);
    const int text_height = line_height(kBody);
    const double top = (height() - kIcon - kGap - text_height) / 2.0;
    draw_icon(painter, QRectF(0, top, width(), kIcon), "display", kIcon, kForeground);
    draw_text(painter, QRectF(0, top + kIcon + kGap, width(), text_height),
              LocalizedText(kWaiting).to_string(), kBody, kForeground, Qt::AlignHCenter);
}

void RemoteVideoView::paint_notice(QPainter& painter, const QString& text) {
    constexpr int kMaxWidth = 420, kPadding = 14;
    const QSizeF text_size = paragraph_size(text, kBody, std::min(kMaxWidth, width() - 4 * kPadding));
    QRectF box({}, text_size.grownBy({kPadding, kPadding, kPadding, kPadding}));
    box.moveCenter(QRectF(rect()).center());
    painter.fillRect(rect(), kVeil);
    draw_box(painter, box, kCardRadius, kOverlayFill, kOverlayEdge);
    draw_paragraph(painter, box.adjusted(kPadding, kPadding, -kPadding, -kPadding), text, kBody, Qt::white,
                   Qt::AlignHCenter);
}

}  // namespace quillomar::app

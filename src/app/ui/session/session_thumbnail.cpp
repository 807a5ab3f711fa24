#include "app/ui/session/session_thumbnail.h"

#include <QPainter>

#include "app/core/common/device_os.h"
#include "app/shell/video_textures.h"
#include "app/ui/theme/drawing.h"
#include "app/ui/theme/glyphs.h"

namespace quillomar::app {
namespace {

constexpr int kUpdateIntervalMs = 500;
constexpr int kLogo = 14;
constexpr QColor kBackground{0x1E, 0x22, 0x2A}, kForeground{255, 255, 255, 190};

}  // namespace

SessionThumbnail::SessionThumbnail(const SessionRegistry& sessions, std::int64_t tab, int height)
    : sessions_(sessions), tab_(tab) {
    setFixedSize(qRound(height * 16 / 9.0), height);
    setAttribute(Qt::WA_TransparentForMouseEvents);
    connect(&sessions, &SessionRegistry::changed, this, &SessionThumbnail::update_picture);
}

void SessionThumbnail::showEvent(QShowEvent*) {
    update_picture();
    update_timer_.start(kUpdateIntervalMs, this);
}

void SessionThumbnail::hideEvent(QHideEvent*) { update_timer_.stop(); }

void SessionThumbnail::timerEvent(QTimerEvent*) { update_picture(); }

void SessionThumbnail::update_picture() {
    const SessionTab* const tab = sessions_.find(tab_);
    if (!tab) return;
    const auto newest = tab->texture ? shell::take_newest(*tab->texture) : platform::PixelBuffer();
    const QSize size = this->size() * devicePixelRatioF();
    if (newest.bgra == from_ && (!from_ || picture_.size() == size)) return;
    from_ = newest.bgra;
    picture_ = {};
    update();
    if (!from_) return;

    // Cuts out the middle of the video frame, in the shape of the thumbnail. Small pictures flicker unless
    // each pixel is the average of many; eight rows per pixel are enough for that.
    const QSize whole(static_cast<int>(newest.width), static_cast<int>(newest.height));
    const QSize seen = size.scaled(whole, Qt::KeepAspectRatio);
    const int left = (whole.width() - seen.width()) / 2, top = (whole.height() - seen.height()) / 2;
    const int step = std::max(1, seen.height() / (8 * size.height()));
    const QImage rows(from_->data() + std::ptrdiff_t{4} * (top * whole.width() + left), seen.width(),
                      seen.height() / step, qsizetype{4} * whole.width() * step, QImage::Format_RGB32);
    picture_ = rows.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
}

void SessionThumbnail::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    if (picture_.isNull()) {
        draw_box(painter, rect(), kInnerRadius, kBackground);
        const SessionTab* const tab = sessions_.find(tab_);
        const DeviceOs platform = tab ? device_os_from_platform(tab->platform) : DeviceOs::Other;
        QRectF logo(0, 0, kLogo, kLogo);
        logo.moveCenter(QRectF(rect()).center());
        return draw_platform_logo(painter, logo, platform, kForeground);
    }
    QBrush brush(picture_);
    brush.setTransform(QTransform::fromScale(1 / devicePixelRatioF(), 1 / devicePixelRatioF()));
    painter.setBrush(brush);
    painter.drawRoundedRect(rect(), kInnerRadius, kInnerRadius);
}

}  // namespace quillomar::app

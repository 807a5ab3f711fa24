#include "app/ui/sign_in/qr_code.h"

#include <QPainter>
#include <qrcodegen/qrcodegen.hpp>

#include "app/ui/theme/drawing.h"

namespace quillomar::app {

constexpr int kMargin = 12;

QrCode::QrCode(const char* name, int side) {
    setObjectName(name);
    setFixedSize(side, side);
}

void QrCode::set_text(const QString& text) {
    constexpr qsizetype kMaxBytes = 2331;  // the library throws an exception for longer texts
    const QByteArray bytes = text.toUtf8();
    const bool fits = bytes.size() <= kMaxBytes;
    setVisible(fits);
    if (!fits) return;
    const auto code = qrcodegen::QrCode::encodeText(bytes.constData(), qrcodegen::QrCode::Ecc::MEDIUM);
    dots_ = QImage(code.getSize(), code.getSize(), QImage::Format_RGB32);
    for (int y = 0; y < code.getSize(); ++y) {
        for (int x = 0; x < code.getSize(); ++x) dots_.setPixel(x, y, code.getModule(x, y) ? 0 : 0xFFFFFF);
    }
    update();
}

void QrCode::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    draw_box(painter, rect(), kCardRadius, Qt::white);
    if (!dots_.isNull()) painter.drawImage(rect().adjusted(kMargin, kMargin, -kMargin, -kMargin), dots_);
}

}  // namespace quillomar::app

#include "app/ui/controls/copy_button.h"

#include <QPainter>

#include "app/core/common/common_texts.h"
#include "app/core/common/system_clipboard.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/text_field.h"
#include "app/ui/controls/tip.h"
#include "app/ui/look/drawing.h"

namespace quillomar::app {
namespace {

constexpr Text kCopied{u"Copied", u"已复制", u"已複製"};

}  // namespace

CopyIconButton::CopyIconButton(const char* name, Ink ink)
    : Pressable(name, kCopy, kControlRadius, 2), ink_(ink) {
    set_tip(this);
    copied_.setSingleShot(true);
    copied_.setInterval(1200);
    connect(&copied_, &QTimer::timeout, this, [this] { show_copied(false); });
}

void CopyIconButton::copy(const QString& text) {
    copy_text(text);
    show_copied(true);
    copied_.start();
}

void CopyIconButton::show_copied(bool copied) {
    say(copied ? kCopied : kCopy);
    set_usable(!copied);
}

void CopyIconButton::paintEvent(QPaintEvent*) {
    const AppPalette& look = app_palette();
    const bool copied = copied_.isActive();
    QPainter painter(this);
    draw_box(painter, rect(), kControlRadius, faded(look.hover_fill, hover()));
    draw_icon(painter, rect(), copied ? "check2" : "files", 14, copied ? look.success : ink_.now());
}

CopyableValueRow::CopyableValueRow(const char* name, Words label, const QString& value)
    : value_(new MacTextField(name, {}, kMono)) {
    value_->setReadOnly(true);
    value_->set_label(std::move(label));
    value_->setTextMargins(-2, 0, 0, 0);  // compensates for the two pixels that QLineEdit adds
    auto* const button = new CopyIconButton("");
    button->setObjectName(QString("%1-copy").arg(name));
    connect(button, &QAbstractButton::clicked, this, [this, button] { button->copy(value_->text()); });
    setLayout(row({stretched(value_), 6, button}));
    set_value(value);
}

void CopyableValueRow::set_value(const QString& value) {
    value_->setText(value);
    value_->setCursorPosition(0);
}

}  // namespace quillomar::app

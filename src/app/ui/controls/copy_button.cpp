#include "app/ui/controls/copy_button.h"

#include <QPainter>

#include "app/core/common/common_texts.h"
#include "app/core/common/system_clipboard.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/text_field.h"
#include "app/ui/controls/tooltip.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr int kConfirmationMs = 1200;
constexpr Text kCopied{u"Copied", u"已复制", u"已複製"};

}  // namespace

CopyIconButton::CopyIconButton(const char* name, ThemeColor colour)
    : ClickableWidget(name, kCopy, kControlRadius, 2), colour_(colour) {
    set_tooltip(this);
    copied_.setSingleShot(true);
    copied_.setInterval(kConfirmationMs);
    connect(&copied_, &QTimer::timeout, this, [this] { show_copied(false); });
}

void CopyIconButton::copy(const QString& text) {
    copy_text(text);
    show_copied(true);
    copied_.start();
}

void CopyIconButton::show_copied(bool copied) {
    set_text(copied ? kCopied : kCopy);
    set_enabled_keeping_focus(!copied);
}

void CopyIconButton::paintEvent(QPaintEvent*) {
    const AppPalette& theme = app_palette();
    const bool copied = copied_.isActive();
    QPainter painter(this);
    draw_box(painter, rect(), kControlRadius, faded(theme.hover_fill, hover()));
    draw_icon(painter, rect(), copied ? "check2" : "files", 14, copied ? theme.success : colour_.now());
}

CopyableValueRow::CopyableValueRow(const char* name, LocalizedText label, const QString& value)
    : value_(new MacTextField(name, {}, kMono)) {
    value_->setReadOnly(true);
    value_->set_label(std::move(label));
    value_->setTextMargins(-2, 0, 0, 0);  // compensates for the two pixels that QLineEdit adds
    auto* const button = new CopyIconButton("");
    button->setObjectName(QString("%1-copy").arg(name));
    button->setAccessibleDescription(value_->accessibleName());
    connect(button, &QAbstractButton::clicked, this, [this, button] { button->copy(value_->text()); });
    setLayout(row({stretched(value_), 6, button}));
    set_value(value);
}

void CopyableValueRow::set_value(const QString& value) {
    value_->setText(value);
    value_->setCursorPosition(0);
}

}  // namespace quillomar::app

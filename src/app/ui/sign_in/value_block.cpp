#include "app/ui/sign_in/value_block.h"

#include <QEvent>
#include <QPainter>

#include "app/core/common/common_texts.h"
#include "app/core/common/system_clipboard.h"
#include "app/ui/controls/icon_button.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr Text kCopied{u"%1 copied", u"%1 已复制", u"%1 已複製"};

}  // namespace

ValueBlock::ValueBlock(const char* name, const Text& label, Navigator& navigator)
    : label_(label), navigator_(navigator), value_(new SelectableText(name, label, kMono)) {
    auto* const button = new IconButton("", "files", kCopy);
    button->setObjectName(QString("%1-copy").arg(name));
    button->setAccessibleDescription(value_->accessibleName());
    connect(button, &IconButton::clicked, this, &ValueBlock::copy);
    auto* const text = column({new Label(label, kSmall, &AppPalette::label_secondary), 2, value_});
    setLayout(row({stretched(text), 4, LayoutItem(button).aligned(Qt::AlignTop)}, {10, 7, 4, 8}));
    value_->setWordWrapMode(QTextOption::WrapAnywhere);
    value_->viewport()->installEventFilter(this);
}

void ValueBlock::set_value(const QString& value) {
    keep_secret_local(value);
    value_->set_text(value);
}

void ValueBlock::copy() {
    copy_text(value_->toPlainText());
    navigator_.show_notice(LocalizedText(kCopied, {LocalizedText(label_).to_string()}));
}

void ValueBlock::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    draw_box(painter, rect(), kControlRadius, app_palette().control_fill, app_palette().separator);
}

void ValueBlock::mouseReleaseEvent(QMouseEvent*) { copy(); }

/// Copies the whole value after a click, but not if the user has selected a part of it.
bool ValueBlock::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() == QEvent::MouseButtonRelease && !value_->textCursor().hasSelection()) copy();
    return QWidget::eventFilter(watched, event);
}

}  // namespace quillomar::app

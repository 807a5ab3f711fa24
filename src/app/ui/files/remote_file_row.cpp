#include "app/ui/files/remote_file_row.h"

#include <QKeyEvent>
#include <QPainter>
#include <cmath>

#include "app/core/files/file_texts.h"
#include "app/ui/controls/check_box.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

using bridge::FileEntryKindDto;

constexpr double kEdge = 8, kIcon = 14, kGap = 8;
constexpr int kLinesOfName = 2;

constexpr Text kFolder{u"Folder", u"目录", u"資料夾"};

const char* icon_of(const bridge::FileEntryInfo& entry) {
    if (is_folder(entry)) return "folder";
    return entry.kind == FileEntryKindDto::Symlink ? "link-45deg" : "file-earmark";
}

}  // namespace

RemoteFileRow::RemoteFileRow(bridge::FileEntryInfo entry)
    : ClickableWidget("", LocalizedText(QString::fromStdString(entry.name)), kInnerRadius, 0),
      entry_(std::move(entry)),
      size_(is_folder(entry_) ? LocalizedText(kFolder) : LocalizedText(format_file_size(entry_.size_bytes))) {
    setObjectName("remote-file-" + text());
    setCheckable(entry_.kind != FileEntryKindDto::Symlink);
    QSizePolicy policy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    policy.setHeightForWidth(true);
    setSizePolicy(policy);
}

void RemoteFileRow::show_state(bool selected, bool focused) {
    setChecked(selected);
    if (focused != std::exchange(focused_, focused)) update();
}

QRectF RemoteFileRow::name_box(double width) const {
    const double left = kEdge + kIcon + kGap + kTickBox + kGap;
    const double right = width - kEdge - std::ceil(text_width(size_.to_string(), kSmall)) - kGap;
    return {left, 0, std::max(right - left, 1.0), static_cast<double>(height())};
}

int RemoteFileRow::heightForWidth(int width) const {
    constexpr int kAround = 8;
    const QSizeF name = paragraph_size(text(), kBody, name_box(width).width(), kLinesOfName);
    return static_cast<int>(std::ceil(name.height())) + kAround;
}

void RemoteFileRow::mouseDoubleClickEvent(QMouseEvent* event) {
    if (is_folder(entry_))
        Q_EMIT opened();
    else
        ClickableWidget::mouseDoubleClickEvent(event);
}

void RemoteFileRow::keyPressEvent(QKeyEvent* event) {
    const bool enter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    if (enter && is_folder(entry_))
        Q_EMIT opened();
    else
        ClickableWidget::keyPressEvent(event);
}

void RemoteFileRow::paintEvent(QPaintEvent*) {
    const AppPalette& theme = app_palette();
    QPainter painter(this);
    if (isChecked() || focused_)
        draw_box(painter, rect(), kInnerRadius, faded(theme.accent, 0.14));
    else if (hovered() || hasFocus())
        draw_box(painter, rect(), kInnerRadius, theme.hover_fill);
    draw_icon(painter, QRectF(kEdge, 0, kIcon, height()), icon_of(entry_), kIcon, theme.label_secondary);
    if (isCheckable()) draw_tick_box(painter, {kEdge + kIcon + kGap, (height() - kTickBox) / 2}, isChecked());
    const QRectF name = name_box(width());
    const double high = paragraph_size(text(), kBody, name.width(), kLinesOfName).height();
    draw_paragraph(painter, QRectF(name.left(), (height() - high) / 2, name.width(), high), text(), kBody,
                   theme.label_primary, Qt::AlignLeft, kLinesOfName);
    draw_text(painter, QRectF(0, 0, width() - kEdge, height()), size_.to_string(), kSmall,
              theme.label_secondary, Qt::AlignRight);
}

}  // namespace quillomar::app

#include "app/ui/controls/selectable_text.h"

#include <QEvent>
#include <QTextBlockFormat>
#include <QTextDocumentFragment>
#include <cmath>
#include <memory>

#include "app/core/common/system_clipboard.h"
#include "app/ui/theme/palette.h"

namespace quillomar::app {

SelectableText::SelectableText(const char* name, LocalizedText label, const TextStyle& type,
                               const QString& text)
    : label_(std::move(label)), type_(type) {
    setObjectName(name);
    setAccessibleName(label_.to_string());
    setReadOnly(true);
    setTabChangesFocus(true);
    setFrameStyle(QFrame::NoFrame);
    setFont(font_for(type_));
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setWordWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    document()->setDocumentMargin(0);
    set_text(text);
    QSizePolicy policy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    policy.setHeightForWidth(true);
    setSizePolicy(policy);
    update_colours();
}

void SelectableText::set_text(const QString& text) {
    if (text == toPlainText()) return;
    setPlainText(text);
    QTextBlockFormat lines;
    lines.setLineHeight(line_height(type_), QTextBlockFormat::FixedHeight);
    QTextCursor all(document());
    all.select(QTextCursor::Document);
    all.mergeBlockFormat(lines);
    updateGeometry();
}

int SelectableText::heightForWidth(int width) const {
    const std::unique_ptr<QTextDocument> copy(document()->clone());
    copy->setTextWidth(width);
    return static_cast<int>(std::ceil(copy->size().height()));
}

void SelectableText::update_colours() {
    QPalette colours = palette();
    colours.setColor(QPalette::Base, Qt::transparent);
    colours.setColor(QPalette::Text, app_palette().label_primary);
    colours.setColor(QPalette::Highlight, faded(app_palette().accent, 0.35));
    colours.setColor(QPalette::HighlightedText, app_palette().label_primary);
    if (colours != palette()) setPalette(colours);  // setPalette() causes the next PaletteChange
}

void SelectableText::keyPressEvent(QKeyEvent* event) {
    if (const auto what = text_edit_of(*event)) return edit(*what);
    QTextEdit::keyPressEvent(event);
}

void SelectableText::contextMenuEvent(QContextMenuEvent* event) {
    std::vector<TextEdit> possible{TextEdit::SelectAll};
    if (textCursor().hasSelection()) possible.insert(possible.begin(), TextEdit::Copy);
    open_text_menu(this, *event, possible).then(this, [this](std::optional<TextEdit> what) {
        if (what) edit(*what);
    });
}

void SelectableText::edit(TextEdit what) {
    if (what == TextEdit::SelectAll) return selectAll();
    if (what == TextEdit::Copy && textCursor().hasSelection())
        copy_text(textCursor().selection().toPlainText());
}

void SelectableText::changeEvent(QEvent* event) {
    QTextEdit::changeEvent(event);
    if (event->type() == QEvent::PaletteChange) update_colours();
    if (event->type() == QEvent::LanguageChange) setAccessibleName(label_.to_string());
}

}  // namespace quillomar::app

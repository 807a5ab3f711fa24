#pragma once

#include <QTextEdit>

#include "app/core/common/localized_text.h"
#include "app/ui/controls/text_edits.h"
#include "app/ui/theme/text_style.h"

namespace quillomar::app {

/// Read-only text that can be selected and copied, such as an id or technical details. Its height fits the
/// text.
class SelectableText : public QTextEdit {
    Q_OBJECT
 public:
    /// `label` is its name for screen readers.
    SelectableText(const char* name, LocalizedText label, const TextStyle& type, const QString& text = {});

    void set_text(const QString& text);

    int heightForWidth(int width) const override;
    QSize sizeHint() const override { return {380, heightForWidth(380)}; }
    QSize minimumSizeHint() const override { return {60, line_height(type_)}; }

 protected:
    void changeEvent(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;

 private:
    void edit(TextEdit what);
    void update_colours();

    const LocalizedText label_;
    const TextStyle type_;
};

}  // namespace quillomar::app

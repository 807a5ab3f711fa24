#pragma once

#include <QLabel>

#include "app/core/common/localized_text.h"
#include "app/ui/theme/palette.h"
#include "app/ui/theme/text_style.h"

namespace quillomar::app {

/// A text. It is wrapped into as many lines as necessary, unless `set_lines()` limits them. An empty label
/// takes up no space.
class Label : public QLabel {
    Q_OBJECT
 public:
    explicit Label(const char* name, LocalizedText localized = {}, const TextStyle& type = kBody,
                   ThemeColor colour = &AppPalette::label_primary);
    explicit Label(LocalizedText localized, const TextStyle& type = kBody,
                   ThemeColor colour = &AppPalette::label_primary)
        : Label("", std::move(localized), type, colour) {}

    void set_text(LocalizedText localized);
    void set_colour(ThemeColor colour);
    /// Limits the number of lines. If the text is longer, the last line ends with an ellipsis.
    void set_lines(int lines);

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;
    int heightForWidth(int width) const override;

 protected:
    void paintEvent(QPaintEvent* event) override;
    void changeEvent(QEvent* event) override;

 private:
    LocalizedText text_;
    TextStyle type_;
    ThemeColor colour_;
    int lines_ = 0;
};

}  // namespace quillomar::app

#pragma once

#include <QLabel>

#include "app/core/common/words.h"
#include "app/ui/look/palette.h"
#include "app/ui/look/type.h"

namespace quillomar::app {

/// A text. It is wrapped into as many lines as necessary, unless `set_lines()` limits them. An empty label
/// takes up no space.
class Label : public QLabel {
    Q_OBJECT
 public:
    explicit Label(const char* name, Words words = {}, const Type& type = kBody,
                   Ink ink = &AppPalette::label_primary);
    explicit Label(Words words, const Type& type = kBody, Ink ink = &AppPalette::label_primary)
        : Label("", std::move(words), type, ink) {}

    void say(Words words);
    void set_ink(Ink ink);
    /// Limits the number of lines. If the text is longer, the last line ends with an ellipsis.
    void set_lines(int lines);

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;
    int heightForWidth(int width) const override;

 protected:
    void paintEvent(QPaintEvent* event) override;
    void changeEvent(QEvent* event) override;

 private:
    Words words_;
    Type type_;
    Ink ink_;
    int lines_ = 0;
};

}  // namespace quillomar::app

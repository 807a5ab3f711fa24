#pragma once

#include <QTimer>

#include "app/ui/controls/clickable_widget.h"
#include "app/ui/theme/palette.h"

namespace quillomar::app {

class MacTextField;

/// A button that copies something, and then briefly shows that it has been copied:
///
///     connect(copy, &CopyIconButton::clicked, this, [=] { copy->copy(id); });
class CopyIconButton : public ClickableWidget {
    Q_OBJECT
 public:
    explicit CopyIconButton(const char* name, ThemeColor colour = &AppPalette::label_secondary);

    /// Copies the text to the clipboard.
    void copy(const QString& text);

    QSize sizeHint() const override { return {28, 28}; }

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    void show_copied(bool copied);

    const ThemeColor colour_;
    QTimer copied_;
};

/// Shows a value such as an id or a key, and a button named NAME-copy that copies it.
class CopyableValueRow : public QWidget {
    Q_OBJECT
 public:
    /// `label` is the value's name for screen readers.
    CopyableValueRow(const char* name, LocalizedText label, const QString& value = {});

    void set_value(const QString& value);

 private:
    MacTextField* const value_;
};

}  // namespace quillomar::app

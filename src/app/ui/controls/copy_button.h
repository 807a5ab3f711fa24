#pragma once

#include <QTimer>

#include "app/ui/controls/pressable.h"
#include "app/ui/look/palette.h"

namespace quillomar::app {

class MacTextField;

/// Copies something when it is pressed, and shows for a moment that it has:
///
///     connect(copy, &CopyIconButton::clicked, this, [=] { copy->copy(id); });
class CopyIconButton : public Pressable {
    Q_OBJECT
 public:
    explicit CopyIconButton(const char* name, Ink ink = &AppPalette::label_secondary);

    /// Puts the text on the clipboard.
    void copy(const QString& text);

    QSize sizeHint() const override { return {28, 28}; }

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    void show_copied(bool copied);

    const Ink ink_;
    QTimer copied_;
};

/// A value such as an id or a key, with a button, named NAME-copy, that copies it.
class CopyableValueRow : public QWidget {
    Q_OBJECT
 public:
    /// `label` is what a screen reader calls the value.
    CopyableValueRow(const char* name, Words label, const QString& value = {});

    void set_value(const QString& value);

 private:
    MacTextField* const value_;
};

}  // namespace quillomar::app

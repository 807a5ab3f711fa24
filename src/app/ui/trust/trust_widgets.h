#pragma once

#include "app/core/trust/grant_texts.h"
#include "app/ui/controls/common_widgets.h"
#include "app/ui/controls/label.h"

/// Widgets for the cards of the Trust Center.
namespace quillomar::app {

/// Shows a state as a short text in the colour of its tone.
class StatusPill : public Label {
    Q_OBJECT
 public:
    explicit StatusPill(const char* name, LocalizedText text = {}, Tone tone = Tone::Neutral);

    void show_state(LocalizedText text, Tone tone);

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    Tone tone_;
};

/// An important message in a tinted box with an icon. Hidden while the message is empty.
class NoticeBox : public QWidget {
    Q_OBJECT
 public:
    NoticeBox(const char* name, const char* icon, Tone tone, LocalizedText text = {});

    void set_text(const LocalizedText& text);

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    const Tone tone_;
    Label* const text_;
};

/// A text that the user compares or sends to someone else, and a button named NAME-copy that copies it.
class CopyableText : public QWidget {
    Q_OBJECT
 public:
    explicit CopyableText(const char* name);

    /// If `group` isn't 0, a space is shown after every `group` characters, which makes keys easier to read.
    /// The spaces aren't copied.
    void set_text(const QString& text, int group = 0);

 private:
    Label* const shown_;
    QString text_;
};

/// Returns a row with a name on the left and a value on the right, below a line. A remark can be shown below
/// the name.
QWidget* detail_row(LocalizedText name, QWidget* value, LocalizedText remark = {});

}  // namespace quillomar::app

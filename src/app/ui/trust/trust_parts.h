#pragma once

#include "app/core/trust/grant_texts.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/small_parts.h"

/// What the cards of the Trust Center are made of.
namespace quillomar::app {

/// A state in a word, in the colour of its tone.
class StatusPill : public Label {
    Q_OBJECT
 public:
    explicit StatusPill(const char* name, Words words = {}, Tone tone = Tone::Neutral);

    void show_state(Words words, Tone tone);

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    Tone tone_;
};

/// A few sentences that matter now, in a tinted box with an icon. Without words there is no box.
class NoticeBox : public QWidget {
    Q_OBJECT
 public:
    NoticeBox(const char* name, const char* icon, Tone tone, Words words = {});

    void say(const Words& words);

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    const Tone tone_;
    Label* const text_;
};

/// A text to compare or to send to somebody, with a button, named NAME-copy, that copies it.
class CopyableText : public QWidget {
    Q_OBJECT
 public:
    explicit CopyableText(const char* name);

    /// Keys are easier to read in groups. They are copied as they are.
    void set_text(const QString& text, int group = 0);

 private:
    Label* const shown_;
    QString text_;
};

/// Below a line, what something is called, and to the right of it what it is. The name may have a remark.
QWidget* detail_row(Words name, QWidget* value, Words remark = {});

}  // namespace quillomar::app

#pragma once

#include <QBasicTimer>
#include <QLineEdit>

#include "app/core/common/words.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/text_edits.h"
#include "app/ui/look/type.h"

namespace quillomar::app {

class FocusGlow;

/// A line to type in: a QLineEdit with all its signals. `returnPressed()` is the person's "go on".
class MacTextField : public QLineEdit {
    Q_OBJECT
 public:
    explicit MacTextField(const char* name, Words placeholder = {}, const Type& type = kBody);

    /// What is wrong with the text; no words, nothing wrong. The FormFieldFrame around the field shows them.
    void set_error(Words error);
    const Words& error() const { return error_; }
    /// What a screen reader calls it; without a label that is the placeholder. A FormFieldFrame's label does
    /// it.
    void set_label(Words label);
    /// What stands at the end of the field, inside of it.
    void set_trailing(QWidget* trailing);

    QSize sizeHint() const override { return {200, 28}; }
    QSize minimumSizeHint() const override { return {60, 28}; }

 Q_SIGNALS:
    void error_changed();

 protected:
    void paintEvent(QPaintEvent* event) override;
    void changeEvent(QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void timerEvent(QTimerEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;

 private:
    void take_colours();
    void take_font();
    void show_caret();
    std::vector<TextEdit> possible_edits() const;
    void edit(TextEdit what);
    void speak();

    Words placeholder_;
    Words label_;
    const Type type_;
    Words error_;
    QWidget* trailing_ = nullptr;
    QBasicTimer blink_;
    bool caret_ = false;
    int blinks_ = 0;  ///< since the last key
};

/// A field for secrets: hidden until its eye, named NAME-eye, is pressed.
class PasswordField : public MacTextField {
    Q_OBJECT
 public:
    explicit PasswordField(const char* name, Words placeholder = {});

 private:
    friend void tab_past_eyes(std::initializer_list<PasswordField*> fields);
    QWidget* eye_ = nullptr;
};

/// Makes the field accept a code of six digits only, however it is typed or pasted: "123 456", "123-456",
/// with full-width digits, or with a line break at the end.
void take_six_digits(QLineEdit* field);

/// So that Tab goes from password to password, and to their eyes after the last. They are in one window
/// already.
void tab_past_eyes(std::initializer_list<PasswordField*> fields);

/// A field with its label to the left and what is wrong with it below. The fields of a form stand in line
/// when their labels have the same width.
class FormFieldFrame : public QWidget {
    Q_OBJECT
 public:
    explicit FormFieldFrame(MacTextField* field, Words label = {}, int label_width = 0);
};

}  // namespace quillomar::app

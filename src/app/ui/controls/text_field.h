#pragma once

#include <QBasicTimer>
#include <QLineEdit>

#include "app/core/common/localized_text.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/text_edits.h"
#include "app/ui/theme/text_style.h"

namespace quillomar::app {

class FocusGlow;

/// A single-line text field. Emits `returnPressed()` when the user wants to continue.
class MacTextField : public QLineEdit {
    Q_OBJECT
 public:
    explicit MacTextField(const char* name, LocalizedText placeholder = {}, const TextStyle& type = kBody);

    /// Describes what is wrong with the text; empty if it is valid. The FormFieldFrame around the field shows
    /// the error.
    void set_error(LocalizedText error);
    const LocalizedText& error() const { return error_; }
    /// Sets the field's name for screen readers. Without a label, it is the placeholder. FormFieldFrame calls
    /// this.
    void set_label(LocalizedText label);
    /// Shows a widget inside the field, at its end.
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
    void update_colours();
    void update_font();
    void restart_caret();
    std::vector<TextEdit> possible_edits() const;
    void edit(TextEdit what);
    void update_texts();

    LocalizedText placeholder_;
    LocalizedText label_;
    const TextStyle type_;
    LocalizedText error_;
    QWidget* trailing_ = nullptr;
    QBasicTimer blink_;
    bool caret_ = false;
    int blinks_ = 0;  ///< since the caret last moved
};

/// A field for secrets. The text is hidden until the user presses the eye button, which is named NAME-eye.
class PasswordField : public MacTextField {
    Q_OBJECT
 public:
    explicit PasswordField(const char* name, LocalizedText placeholder = {});

 private:
    friend void set_password_tab_order(std::initializer_list<PasswordField*> fields);
    QWidget* eye_ = nullptr;
};

/// Makes the field accept only a code of six digits. Other characters are removed, so the code can be typed
/// or pasted as "123 456" or "123-456", with full-width digits, or with a line break at the end.
void accept_only_six_digits(QLineEdit* field);

/// Makes Tab move through the password fields first, and then through their eye buttons. Call it when the
/// fields are already in the same window.
void set_password_tab_order(std::initializer_list<PasswordField*> fields);

/// A field with its label on the left and its error message below. The fields of a form are aligned if their
/// labels have the same width.
class FormFieldFrame : public QWidget {
    Q_OBJECT
 public:
    explicit FormFieldFrame(MacTextField* field, LocalizedText label = {}, int label_width = 0);
};

}  // namespace quillomar::app

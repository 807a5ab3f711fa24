#pragma once

#include <functional>

#include "app/core/sign_in/recovery_codes.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/controls/text_field.h"

namespace quillomar::app {

class Navigator;
class ValueBlock;

/// Shows the recovery codes of a new passkey, and asks the user to confirm that they are saved.
class RecoveryCodesStep : public QWidget {
    Q_OBJECT
 public:
    RecoveryCodesStep(RecoveryCodes& codes, SignIn& sign_in, Navigator& navigator);

 private:
    MacButton* button(const char* name, const Text& text, MacButtonVariant variant,
                      const std::function<void()>& press);
    QWidget* confirm_block();
    QWidget* rescue_block();
    QWidget* cleanup_block();
    void confirm();
    void refresh();

    RecoveryCodes& codes_;
    SignIn& sign_in_;
    std::vector<MacButton*> buttons_;

    Label* const body_;
    Label* const not_stored_;
    ValueBlock* const values_;
    MacButton* const copy_;
    Label* const missing_;
    MacTextField* const code_;
    Label* const cleanup_text_;
    QWidget* stale_ = nullptr;
    // Only one of these is visible at a time.
    QWidget* const confirm_;
    QWidget* const rescue_;
    QWidget* const cleanup_;
};

}  // namespace quillomar::app

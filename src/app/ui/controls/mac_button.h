#pragma once

#include "app/ui/controls/clickable_widget.h"
#include "app/ui/controls/spinner.h"

namespace quillomar::app {

enum class MacButtonVariant { Accent, Secondary, Plain, Destructive };
enum class MacButtonSize { Small, Regular, Prominent };

/// The app's button:
///
///     auto* const connect = new MacButton("home-connect-button", kConnect, MacButtonVariant::Accent);
class MacButton : public ClickableWidget {
    Q_OBJECT
 public:
    MacButton(const char* name, LocalizedText text, MacButtonVariant variant = MacButtonVariant::Secondary,
              MacButtonSize size = MacButtonSize::Regular, const char* icon = nullptr);

    /// A busy button shows a spinner instead of its label, and can't be pressed.
    void set_busy(bool busy);
    bool busy() const { return busy_; }
    /// Sets whether the button can be pressed while it isn't busy.
    void set_ready(bool ready);
    void set_variant(MacButtonVariant variant);

    QSize sizeHint() const override;

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    QColor fill() const;
    QColor foreground() const;

    MacButtonVariant variant_;
    const MacButtonSize size_;
    const char* const icon_;
    bool busy_ = false;
    bool ready_ = true;
    SpinnerAnimation spinner_;
};

}  // namespace quillomar::app

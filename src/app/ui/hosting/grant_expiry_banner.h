#pragma once

#include "app/core/trust/device_grant.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/pressable.h"
#include "app/ui/controls/small_parts.h"

namespace quillomar::app {

/// Warns that this device may soon control no other, or may no longer. Else there is nothing to see. Pressed,
/// it leads to where that can be changed.
class GrantExpiryBanner : public Pressable {
    Q_OBJECT
 public:
    GrantExpiryBanner();

    void show_expiry(const GrantExpiry& expiry);

    QSize sizeHint() const override { return layout()->sizeHint(); }

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    Ink ink_ = &AppPalette::warning;
    IconView* const icon_;
    Label* const title_;
    Label* const advice_;
};

}  // namespace quillomar::app

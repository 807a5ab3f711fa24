#pragma once

#include "app/core/trust/device_grant.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/pressable.h"
#include "app/ui/controls/small_parts.h"

namespace quillomar::app {

/// Warns the user if this device's permission to control others has expired or is about to. Otherwise, it is
/// hidden. A click should open the page where the permission can be requested again.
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

#pragma once

#include "app/core/trust/device_grant.h"
#include "app/ui/controls/clickable_widget.h"
#include "app/ui/controls/common_widgets.h"
#include "app/ui/controls/layout.h"

namespace quillomar::app {

/// Warns the user if this device's permission to control others has expired or is about to. Otherwise, it is
/// hidden. A click should open the page where the permission can be requested again.
class GrantExpiryBanner : public ClickableWidget {
    Q_OBJECT
 public:
    GrantExpiryBanner();

    void show_expiry(const GrantExpiry& expiry);

    QSize sizeHint() const override { return layout()->sizeHint(); }

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    ThemeColor colour_ = &AppPalette::warning;
    IconView* const icon_;
    Label* const title_;
    Label* const advice_;
};

}  // namespace quillomar::app

#pragma once

#include "app/core/common/device_os.h"
#include "app/ui/controls/clickable_widget.h"

namespace quillomar::app {

/// Filters a list of devices by platform, and shows how many of them there are.
class PlatformFilterChip : public ClickableWidget {
    Q_OBJECT
 public:
    PlatformFilterChip(const char* name, LocalizedText label, DeviceOs platform);

    void set_count(int count);
    void set_chosen(bool chosen) { setChecked(chosen); }

    QSize sizeHint() const override;

 protected:
    void nextCheckState() override {}
    void paintEvent(QPaintEvent* event) override;

 private:
    QString shown() const;

    const DeviceOs platform_;
    int count_ = 0;
};

}  // namespace quillomar::app

#pragma once

#include "app/core/home/device_filter.h"
#include "app/ui/controls/containers.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/controls/platform_filter_chip.h"
#include "app/ui/controls/segmented_control.h"
#include "app/ui/controls/text_field.h"
#include "app/ui/home/device_grid.h"

namespace quillomar::app {

/// The card "Connect to a device": a field for an access ID, a name or an address, and the account's devices.
class DevicesPage : public Card {
    Q_OBJECT
 public:
    explicit DevicesPage(App& app);

 protected:
    void resizeEvent(QResizeEvent* event) override;

 private:
    void refresh();
    void show_devices();
    void show_choices(const FilteredDevices& found);
    void leave_empty_list();
    void connect_typed();

    App& app_;
    DeviceFilter filter_;
    std::optional<bool> offers_all_;
    QFuture<ConnectOutcome> connecting_typed_;

    Label* const problem_;
    MacTextField* const target_;
    MacButton* const connect_;
    QHBoxLayout* const target_row_;
    SegmentedControl* const group_;
    std::vector<std::pair<DeviceOs, PlatformFilterChip*>> chips_;
    QWidget* const loading_;
    Label* const empty_title_;
    Label* const empty_text_;
    MacButton* const empty_button_;
    QWidget* const empty_;
    DeviceGrid* const grid_;
};

}  // namespace quillomar::app

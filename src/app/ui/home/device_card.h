#pragma once

#include "app/core/app/app.h"
#include "app/core/home/device_state.h"
#include "app/ui/controls/icon_button.h"
#include "app/ui/controls/spinner.h"

namespace quillomar::app {

/// A tile for a device of the account. A click starts a session with the device, or shows why that isn't
/// possible. The menu adds the device to the favourites or removes it.
class DeviceCard : public ClickableWidget {
    Q_OBJECT
 public:
    static constexpr int kHeight = 175;
    static constexpr int kRadius = 10;

    explicit DeviceCard(App& app);

    /// Call this again whenever the app's state has changed.
    void show_device(const bridge::DeviceListItem& device);
    const bridge::DeviceListItem& device() const { return device_; }
    QWidget* menu_button() const { return menu_; }

    QSize sizeHint() const override { return {280, kHeight}; }

 protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void changeEvent(QEvent* event) override;

 private:
    class Badge;
    LocalizedText explanation() const;
    void update_hints();
    QRectF name_rect() const;
    void use();
    QFuture<void> open_menu();

    App& app_;
    bridge::DeviceListItem device_;
    std::optional<DeviceBlockReason> blocked_;
    Badge* const badge_;
    Spinner* const connecting_;
    IconButton* const menu_;
};

}  // namespace quillomar::app

#pragma once

#include "app/ui/home/device_card.h"

namespace quillomar::app {

/// Device cards in as many columns as the width allows. There is space around them for their shadows.
class DeviceGrid : public QWidget {
    Q_OBJECT
 public:
    static constexpr QMargins kMargins{20, 13, 20, 20};

    explicit DeviceGrid(App& app);

    /// Keeps the cards of devices that are already shown, so that they don't lose the focus.
    void show_devices(const std::vector<const bridge::DeviceListItem*>& devices);

    QSize sizeHint() const override { return {320, DeviceCard::kHeight}; }
    int heightForWidth(int width) const override;

 protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

 private:
    class HoverShadow;
    void arrange();

    App& app_;
    std::vector<DeviceCard*> cards_;
    HoverShadow* const hover_shadow_;
};

}  // namespace quillomar::app

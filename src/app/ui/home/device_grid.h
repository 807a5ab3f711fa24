#pragma once

#include "app/ui/home/device_card.h"

namespace quillomar::app {

/// Device cards side by side, as many as the width allows. It leaves room around them for their shadows.
class DeviceGrid : public QWidget {
    Q_OBJECT
 public:
    static constexpr QMargins kMargins{20, 13, 20, 20};

    explicit DeviceGrid(App& app);

    /// Cards of devices that were there before stay, with the focus that one of them may have.
    void show_devices(const std::vector<const bridge::DeviceListItem*>& devices);

    QSize sizeHint() const override { return {320, DeviceCard::kHeight}; }
    int heightForWidth(int width) const override;

 protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

 private:
    class Lift;
    void arrange();

    App& app_;
    std::vector<DeviceCard*> cards_;
    Lift* const lift_;
};

}  // namespace quillomar::app

#pragma once

#include "app/core/common/device_os.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/pressable.h"

/// Small widgets that several pages use.
namespace quillomar::app {

/// The app's icon.
class BrandMark : public QWidget {
    Q_OBJECT
 public:
    explicit BrandMark(int side);

 protected:
    void paintEvent(QPaintEvent* event) override;
};

/// An icon that can't be pressed.
class IconView : public QWidget {
    Q_OBJECT
 public:
    explicit IconView(const char* icon, int size = 16, Ink ink = &AppPalette::label_secondary);

    void set_icon(const char* icon, Ink ink);

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    const char* icon_;
    Ink ink_;
};

class PlatformLogo : public QWidget {
    Q_OBJECT
 public:
    PlatformLogo(DeviceOs platform, int side, Ink ink);

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    const DeviceOs platform_;
    const Ink ink_;
};

/// A highlighted error message.
class AlertPill : public Label {
    Q_OBJECT
 public:
    explicit AlertPill(const char* name, Words words = {});

 protected:
    void paintEvent(QPaintEvent* event) override;
};

/// The number that people type to reach a device.
class DisplayIdText : public Label {
    Q_OBJECT
 public:
    explicit DisplayIdText(const QString& display_id);
};

/// A small button with an outline, for a secondary action.
class ActionChip : public Pressable {
    Q_OBJECT
 public:
    ActionChip(const char* name, const char* icon, Words words);

    QSize sizeHint() const override;

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    const char* const icon_;
};

/// A large "Retry" button.
class LargeRetryButton : public Pressable {
    Q_OBJECT
 public:
    explicit LargeRetryButton(const char* name);

    QSize sizeHint() const override;

 protected:
    void paintEvent(QPaintEvent* event) override;
};

}  // namespace quillomar::app

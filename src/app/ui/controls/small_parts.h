#pragma once

#include "app/core/common/device_os.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/pressable.h"

/// Small things that several pages show.
namespace quillomar::app {

/// The app's icon.
class BrandMark : public QWidget {
    Q_OBJECT
 public:
    explicit BrandMark(int side);

 protected:
    void paintEvent(QPaintEvent* event) override;
};

/// An icon that only tells something.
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

/// An alarm in a line of its own.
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

/// A small button with an outline, for one more thing that can be done.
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

/// A large "Retry".
class LargeRetryButton : public Pressable {
    Q_OBJECT
 public:
    explicit LargeRetryButton(const char* name);

    QSize sizeHint() const override;

 protected:
    void paintEvent(QPaintEvent* event) override;
};

}  // namespace quillomar::app

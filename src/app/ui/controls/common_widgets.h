#pragma once

#include "app/core/common/device_os.h"
#include "app/ui/controls/clickable_widget.h"
#include "app/ui/controls/label.h"

/// Small widgets that several pages use.
namespace quillomar::app {

/// The app's icon.
class AppLogo : public QWidget {
    Q_OBJECT
 public:
    explicit AppLogo(int side);

 protected:
    void paintEvent(QPaintEvent* event) override;
};

/// An icon that can't be pressed.
class IconView : public QWidget {
    Q_OBJECT
 public:
    explicit IconView(const char* icon, int size = 16, ThemeColor colour = &AppPalette::label_secondary);

    void set_icon(const char* icon, ThemeColor colour);

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    const char* icon_;
    ThemeColor colour_;
};

class PlatformLogo : public QWidget {
    Q_OBJECT
 public:
    PlatformLogo(DeviceOs platform, int side, ThemeColor colour);

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    const DeviceOs platform_;
    const ThemeColor colour_;
};

/// A highlighted error message.
class AlertPill : public Label {
    Q_OBJECT
 public:
    explicit AlertPill(const char* name, LocalizedText text = {});

 protected:
    void paintEvent(QPaintEvent* event) override;
};

/// The access ID that users enter to connect to a device.
class DisplayIdText : public Label {
    Q_OBJECT
 public:
    explicit DisplayIdText(const QString& display_id);
};

/// A small button with an outline, for a secondary action.
class ActionChip : public ClickableWidget {
    Q_OBJECT
 public:
    ActionChip(const char* name, const char* icon, LocalizedText text);

    QSize sizeHint() const override;

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    const char* const icon_;
};

/// A large "Retry" button.
class LargeRetryButton : public ClickableWidget {
    Q_OBJECT
 public:
    explicit LargeRetryButton(const char* name);

    QSize sizeHint() const override;

 protected:
    void paintEvent(QPaintEvent* event) override;
};

}  // namespace quillomar::app

#pragma once

#include <QPointer>
#include <QWidget>

namespace quillomar::app {

/// The light around a control that has the focus, and that it can be seen when the keyboard has led there. No
/// widget can paint outside itself, so the light is a sibling that lies under the control and lives only as
/// long as the focus.
class FocusGlow : public QObject {
    Q_OBJECT
 public:
    enum class When { KeyboardFocus, AnyFocus };

    FocusGlow(QWidget* control, double radius, When when = When::KeyboardFocus, int spread = 3);
    ~FocusGlow() override;
    bool shown() const { return glow_ != nullptr; }

 protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

 private:
    class Glow;
    void take_focus(Qt::FocusReason reason);
    void scroll_to_control();
    void place();

    QWidget* const control_;
    const double radius_;
    const When when_;
    const int spread_;
    QPointer<QWidget> glow_;
};

}  // namespace quillomar::app

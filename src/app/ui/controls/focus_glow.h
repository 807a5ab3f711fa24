#pragma once

#include <QPointer>
#include <QWidget>

namespace quillomar::app {

/// Draws a glow around a control that has the focus, and scrolls to the control if the focus was moved by the
/// keyboard. A widget can't paint outside its bounds. The glow is therefore a separate widget below the
/// control, which exists only while the control has the focus.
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
    void on_focus_in(Qt::FocusReason reason);
    void scroll_to_control();
    void place();

    QWidget* const control_;
    const double radius_;
    const When when_;
    const int spread_;
    QPointer<QWidget> glow_;
};

}  // namespace quillomar::app

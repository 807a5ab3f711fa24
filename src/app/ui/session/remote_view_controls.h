#pragma once

#include <QTimer>
#include <chrono>
#include <optional>

#include "app/ui/theme/animated_value.h"

namespace quillomar::app {

/// The controls above a remote video: a handle that opens into the toolbar, with a panel and the session
/// switcher below it. They close some time after the pointer has left them, and can be dragged out of the
/// way. Between the controls, mouse events reach the video.
class RemoteViewControls : public QWidget {
    Q_OBJECT
 public:
    /// Space on both sides of the toolbar, even if the area is narrow
    static constexpr int kToolbarMargin = 24;

    RemoteViewControls(QWidget* parent, QWidget* toolbar, QWidget* panel, QWidget* switcher);

    /// Sets the part of the parent in which the controls are shown.
    void set_area(const QRect& area);
    /// The toolbar stays open as long as the panel is shown, or another panel that belongs to it.
    void set_panels(bool panel_shown, bool other_shown);

    /// The switcher is shown together with the toolbar.
    void set_switcher_offered(bool offered);

    bool is_expanded() const { return expanded_; }
    void show_toolbar();
    void hide_toolbar();
    /// Shows the toolbar and moves the focus there, for users without a mouse. Escape moves it back.
    void focus_toolbar();

    /// Time after which the toolbar closes. Tests use a shorter one.
    std::chrono::milliseconds auto_hide_delay{3000};

 Q_SIGNALS:
    /// Emitted when the user leaves the toolbar with the Escape key.
    void left();

 protected:
    bool event(QEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

 private:
    class Surface;
    class ShadowWidget;
    void expand(bool expanded);
    void schedule_toolbar_auto_hide();
    bool contains_focus() const;
    void drag_to(QPointF offset);
    void place();

    QWidget *const handle_, *const grab_bar_;
    Surface *const toolbar_, *const panel_;
    QWidget* const hide_;
    QWidget* const switcher_;
    QWidget* const body_;  // contains all controls; the toolbar opens when the pointer enters it
    ShadowWidget* const shadow_;
    QRect area_;
    AnimatedValue x_, y_;  // how far the controls have been dragged
    std::optional<QPointF> dragged_from_;
    QTimer auto_hide_;
    bool expanded_ = false;
    bool keep_visible_ = false;
    bool hovered_ = false;
    bool switcher_offered_ = false;
};

}  // namespace quillomar::app

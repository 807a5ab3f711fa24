#pragma once

#include <QScrollArea>

namespace quillomar::app {

/// A row that the wheel scrolls to the sides where the page is too narrow for it. Around it is room for the
/// light of the control that has the focus.
class Sideways : public QScrollArea {
    Q_OBJECT
 public:
    static constexpr int kRoom = 3;

    explicit Sideways(QWidget* content);

    QSize sizeHint() const override { return widget()->sizeHint(); }
    QSize minimumSizeHint() const override { return {0, sizeHint().height()}; }

 protected:
    bool event(QEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
};

}  // namespace quillomar::app

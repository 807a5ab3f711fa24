#pragma once

#include "app/core/common/navigator.h"
#include "app/ui/controls/selectable_text.h"

namespace quillomar::app {

/// A secret that the user needs elsewhere, below its label. A part of it can be selected. A click anywhere,
/// or on the button named NAME-copy, copies the whole value.
class ValueBlock : public QWidget {
    Q_OBJECT
 public:
    ValueBlock(const char* name, const Text& label, Navigator& navigator);

    void set_value(const QString& value);
    /// Copies the value and shows a notice about it.
    void copy();

 protected:
    void paintEvent(QPaintEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

 private:
    const Text label_;
    Navigator& navigator_;
    SelectableText* const value_;
};

}  // namespace quillomar::app

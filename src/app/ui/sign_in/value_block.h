#pragma once

#include "app/core/common/stage.h"
#include "app/ui/controls/selectable_text.h"

namespace quillomar::app {

/// A secret for people to take elsewhere, below its label. It can be marked, and a click anywhere copies all
/// of it; so does the button NAME-copy.
class ValueBlock : public QWidget {
    Q_OBJECT
 public:
    ValueBlock(const char* name, const Text& label, Stage& stage);

    void set_value(const QString& value);
    /// Also says so for some seconds.
    void copy();

 protected:
    void paintEvent(QPaintEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

 private:
    const Text label_;
    Stage& stage_;
    SelectableText* const value_;
};

}  // namespace quillomar::app

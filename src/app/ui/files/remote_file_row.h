#pragma once

#include "app/core/files/remote_folder.h"
#include "app/ui/controls/clickable_widget.h"

namespace quillomar::app {

/// A file or folder in a list. A click selects it; a double click or Enter opens a folder.
class RemoteFileRow : public ClickableWidget {
    Q_OBJECT
 public:
    explicit RemoteFileRow(bridge::FileEntryInfo entry);

    const bridge::FileEntryInfo& entry() const { return entry_; }
    void show_state(bool selected, bool focused);

    QSize sizeHint() const override { return {240, heightForWidth(240)}; }
    int heightForWidth(int width) const override;

 Q_SIGNALS:
    void opened();

 protected:
    void nextCheckState() override {}
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

 private:
    QRectF name_box(double width) const;

    const bridge::FileEntryInfo entry_;
    const LocalizedText size_;
    bool focused_ = false;
};

}  // namespace quillomar::app

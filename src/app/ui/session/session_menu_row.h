#pragma once

#include "app/ui/controls/clickable_widget.h"

namespace quillomar::app {

/// A row of a menu that the toolbar opens above the remote video. An active or selected row has the accent
/// colour.
class SessionMenuRow : public ClickableWidget {
    Q_OBJECT
 public:
    /// If `icon` is nullptr, its place stays empty.
    SessionMenuRow(const QString& name, const char* icon, LocalizedText text, bool active);

    QSize sizeHint() const override { return {160, 48}; }

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    const char* const icon_;
    const bool active_;
};

}  // namespace quillomar::app

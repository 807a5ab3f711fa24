#pragma once

#include "app/ui/controls/pressable.h"

namespace quillomar::app {

/// A row of a menu that the toolbar opens, in a popover over the remote picture. What is on or already chosen
/// has the accent colour.
class SessionMenuRow : public Pressable {
    Q_OBJECT
 public:
    /// The place for an icon stays free without one.
    SessionMenuRow(const QString& name, const char* icon, Words words, bool active);

    QSize sizeHint() const override { return {160, 48}; }

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    const char* const icon_;
    const bool active_;
};

}  // namespace quillomar::app

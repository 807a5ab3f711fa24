#pragma once

#include <QWidget>
#include <vector>

#include "app/core/common/localized_text.h"
#include "app/ui/theme/glyphs.h"

namespace quillomar::app {

/// Shows a state as a dot. Pages use diameters of 6, 7 and 8 pixels.
class StatusDot : public QWidget {
    Q_OBJECT
 public:
    explicit StatusDot(const char* name = "", MacStatusKind kind = MacStatusKind::Disabled, int diameter = 8);

    void set_kind(MacStatusKind kind);
    MacStatusKind kind() const { return kind_; }

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    MacStatusKind kind_;
};

struct StatusStripItem {
    MacStatusKind kind;
    LocalizedText text;
};

/// The status bar at the bottom edge of a page.
class StatusStrip : public QWidget {
    Q_OBJECT
 public:
    explicit StatusStrip(const char* name);

    void set_items(std::vector<StatusStripItem> items);
    const std::vector<StatusStripItem>& items() const { return items_; }

 protected:
    void paintEvent(QPaintEvent* event) override;
    void changeEvent(QEvent* event) override;

 private:
    void update_accessible_name();

    std::vector<StatusStripItem> items_;
};

}  // namespace quillomar::app

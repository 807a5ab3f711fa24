#pragma once

#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/list_row.h"

namespace quillomar::app {

/// An icon in a small rounded square.
class IconTile : public QWidget {
    Q_OBJECT
 public:
    explicit IconTile(const char* icon);

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    const char* const icon_;
};

/// Returns the header of a row or section of the settings: an icon, a title with a subtitle below it, and an
/// optional widget at the end.
QHBoxLayout* settings_heading(const char* icon, Label* title, Label* subtitle, QWidget* trailing = nullptr);

/// An entry of the settings, inside a Card. Its subtitle is named NAME-subtitle.
class SettingsRow : public ListRow {
    Q_OBJECT
 public:
    /// A row that can be pressed ends with a chevron, unless there is a `trailing` widget.
    SettingsRow(const char* name, const char* icon, LocalizedText title, LocalizedText subtitle,
                RowAction action = RowAction::Nothing, QWidget* trailing = nullptr);

    void set_subtitle(LocalizedText text) { subtitle_->set_text(std::move(text)); }

    QSize sizeHint() const override { return layout()->sizeHint(); }

 private:
    Label* const subtitle_;
};

}  // namespace quillomar::app

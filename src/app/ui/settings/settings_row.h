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

/// What a row or a section of the settings begins with: its icon, its title above a line of small text, and
/// what stands at the end.
QHBoxLayout* settings_heading(const char* icon, Label* title, Label* subtitle, QWidget* trailing = nullptr);

/// One entry of the settings, to be put into a Card. The subtitle is called NAME-subtitle.
class SettingsRow : public ListRow {
    Q_OBJECT
 public:
    /// What can be pressed ends with a chevron, unless it has something else there.
    SettingsRow(const char* name, const char* icon, Words title, Words subtitle, Does does = Does::Nothing,
                QWidget* trailing = nullptr);

    void say_subtitle(Words words) { subtitle_->say(std::move(words)); }

    QSize sizeHint() const override { return layout()->sizeHint(); }

 private:
    Label* const subtitle_;
};

}  // namespace quillomar::app

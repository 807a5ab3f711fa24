#pragma once

#include "app/ui/controls/clickable_widget.h"
#include "app/ui/controls/common_widgets.h"
#include "app/ui/controls/layout.h"

namespace quillomar::app {

/// A row of the hosting page that can be pressed: an icon, a title, and an explanation in small text.
class HostRow : public ClickableWidget {
    Q_OBJECT
 public:
    HostRow(const char* name, const char* icon, LocalizedText title, LocalizedText subtitle = {});

    void set_icon(const char* icon, ThemeColor colour) { icon_->set_icon(icon, colour); }
    /// Shows whether this is the selected one of several options. Screen readers report it, too.
    void set_chosen(bool chosen) {
        setCheckable(true);
        setChecked(chosen);
    }
    void set_subtitle(LocalizedText text) { subtitle_->set_text(std::move(text)); }

    QSize sizeHint() const override { return layout()->sizeHint(); }

 protected:
    void nextCheckState() override {}
    void paintEvent(QPaintEvent* event) override;

 private:
    IconView* const icon_;
    Label* const subtitle_;
};

}  // namespace quillomar::app

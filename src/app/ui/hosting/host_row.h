#pragma once

#include "app/ui/controls/layout.h"
#include "app/ui/controls/pressable.h"
#include "app/ui/controls/small_parts.h"

namespace quillomar::app {

/// A row of the hosting page that can be pressed: an icon, a title, and an explanation in small text.
class HostRow : public Pressable {
    Q_OBJECT
 public:
    HostRow(const char* name, const char* icon, Words title, Words subtitle = {});

    void set_sign(const char* icon, Ink ink) { icon_->set_icon(icon, ink); }
    /// Shows whether this is the selected one of several options. Screen readers report it, too.
    void set_chosen(bool chosen) {
        setCheckable(true);
        setChecked(chosen);
    }
    void say_subtitle(Words words) { subtitle_->say(std::move(words)); }

    QSize sizeHint() const override { return layout()->sizeHint(); }

 protected:
    void nextCheckState() override {}
    void paintEvent(QPaintEvent* event) override;

 private:
    IconView* const icon_;
    Label* const subtitle_;
};

}  // namespace quillomar::app

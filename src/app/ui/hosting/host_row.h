#pragma once

#include "app/ui/controls/layout.h"
#include "app/ui/controls/pressable.h"
#include "app/ui/controls/small_parts.h"

namespace quillomar::app {

/// A line of the page about hosting that can be pressed: a sign, a title, and what it means in small.
class HostRow : public Pressable {
    Q_OBJECT
 public:
    HostRow(const char* name, const char* icon, Words title, Words subtitle = {});

    void set_sign(const char* icon, Ink ink) { icon_->set_icon(icon, ink); }
    /// Of several ways, the one that holds: a screen reader tells it.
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

#include "app/ui/session/session_switcher_entries.h"

#include <QPainter>

#include "app/ui/controls/clickable_widget.h"
#include "app/ui/controls/common_widgets.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/overlay.h"
#include "app/ui/session/session_thumbnail.h"
#include "app/ui/session/toolbar_button.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr int kThumbnailHeight = 24;

class Entry : public ClickableWidget {
 public:
    Entry(const SessionRegistry& sessions, int index) : ClickableWidget("", {}, kInnerRadius, 0) {
        const SessionTab& tab = sessions.tabs()[static_cast<std::size_t>(index)];
        setObjectName(QString("session-entry-%1").arg(index));
        setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
        set_text(LocalizedText(tab.label));
        auto* const label = new Label(LocalizedText(tab.label), kBody, kMediaForeground);
        label->set_lines(1);
        QHBoxLayout* const content = row(
            {new SessionThumbnail(sessions, tab.id, kThumbnailHeight), 10, stretched(label)}, {8, 4, 8, 4});
        if (index == sessions.active_index()) add(*content, {10, new IconView("check2", 14, kMediaAccent)});
        setLayout(content);
        connect(this, &QAbstractButton::clicked, this, [this, index] { close_overlay(this, index); });
    }

    QSize sizeHint() const override { return layout()->sizeHint(); }

 protected:
    void paintEvent(QPaintEvent*) override {
        if (!hovered() && !hasFocus()) return;
        QPainter painter(this);
        draw_box(painter, rect(), kInnerRadius, kMediaHover);
    }
};

}  // namespace

std::vector<QWidget*> build_session_switcher_entries(const SessionRegistry& sessions) {
    std::vector<QWidget*> entries(sessions.tabs().size());
    std::ranges::generate(entries, [&, index = 0]() mutable { return new Entry(sessions, index++); });
    return entries;
}

}  // namespace quillomar::app

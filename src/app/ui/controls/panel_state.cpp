#include "app/ui/controls/panel_state.h"

#include "app/ui/controls/common_widgets.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/spinner.h"

namespace quillomar::app {
namespace {

Label* centred_label(LocalizedText text, const TextStyle& type, ThemeColor colour) {
    auto* const label = new Label(std::move(text), type, colour);
    label->setAlignment(Qt::AlignHCenter);
    return label;
}

}  // namespace

PanelStateView::PanelStateView(const char* icon, LocalizedText title, LocalizedText message,
                               QWidget* element) {
    QVBoxLayout* const content =
        column({kStretch, centred(new IconView(icon, 34, &PanelColors::panel_text_quaternary)), 10,
                centred_label(std::move(title), {15, 700}, &PanelColors::panel_text_primary)},
               {0, 34, 0, 34});
    if (!message.empty())
        add(*content, {4, centred_label(std::move(message), kBody, &PanelColors::panel_text_tertiary)});
    if (element) add(*content, {14, centred(element)});
    add(*content, {kStretch});
    setLayout(content);
}

PanelLoadingView::PanelLoadingView(LocalizedText text) {
    setLayout(column({kStretch, centred(new Spinner("", 22, QColor(0x14, 0x7A, 0x86))), 12,
                      centred_label(std::move(text), kBody, &PanelColors::panel_text_tertiary), kStretch},
                     {0, 34, 0, 34}));
}

}  // namespace quillomar::app

#include "app/ui/settings/relay_node_row.h"

#include <QPainter>

#include "app/ui/controls/app_switch.h"
#include "app/ui/controls/common_widgets.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr Text kAvailable{u"Available", u"可用", u"可用"};
constexpr Text kDisabled{u"Disabled", u"禁用", u"停用"};

}  // namespace

RelayNodeRow::RelayNodeRow(const RelayNode& node, bool selected) : selected_(selected) {
    const ThemeColor accent = &AppPalette::accent, faint = &AppPalette::label_tertiary;
    auto* const pin = new IconView(selected ? "pin-fill" : "pin", 14, selected ? accent : faint);
    auto* const region = selected ? new Label(LocalizedText(node.region), kStrong, accent)
                                  : new Label(LocalizedText(node.region));
    auto* const address =
        new Label(LocalizedText(node.address), {11, 400, true}, &AppPalette::label_secondary);
    auto* const available = node.available ? new Label(kAvailable, kSmall, &AppPalette::success_text)
                                           : new Label(kDisabled, kSmall, &AppPalette::label_secondary);
    auto* const mark = new AppSwitch("", LocalizedText(node.region));
    mark->set_on(selected);
    mark->setEnabled(false);
    setLayout(
        row({pin, 12, stretched(column({region, 1, address})), 12, available, 12, mark}, {12, 8, 12, 8}));
}

void RelayNodeRow::paintEvent(QPaintEvent*) {
    if (!selected_) return;
    QPainter painter(this);
    draw_box(painter, rect(), kControlRadius, faded(app_palette().accent, 0.1));
}

}  // namespace quillomar::app

#include "app/ui/home/recent_targets.h"

#include "app/ui/controls/common_widgets.h"
#include "app/ui/controls/list_row.h"
#include "app/ui/controls/panel_state.h"

namespace quillomar::app {
namespace {

constexpr Text kRecent{u"Recent", u"最近", u"最近"};
constexpr Text kNone{u"No records yet", u"暂无记录", u"尚無記錄"};
constexpr Text kWhatComesHere{u"Devices you connect to will be kept here", u"连接过的设备会保留在这里",
                              u"連線過的裝置會保留在這裡"};

constexpr int kMaxTargets = 4;
constexpr const char* kIcon = "clock-history";

}  // namespace

RecentTargets::RecentTargets() : GroupedSection(kRecent) {
    setObjectName("recent-devices-panel");
    refresh();
}

void RecentTargets::add_recent_target(const QString& target) {
    targets_.removeAll(target);
    targets_.prepend(target);
    targets_ = targets_.first(std::min<qsizetype>(targets_.size(), kMaxTargets));
    refresh();
}

void RecentTargets::refresh() {
    std::vector<QWidget*> rows;
    for (const QString& target : targets_)
        rows.push_back(new MacListRow("recent-target", LocalizedText(target), new IconView(kIcon, 16)));
    if (rows.empty()) rows.push_back(new PanelStateView(kIcon, kNone, kWhatComesHere));
    set_rows(rows);
}

}  // namespace quillomar::app

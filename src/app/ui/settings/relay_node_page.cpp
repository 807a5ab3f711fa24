#include "app/ui/settings/relay_node_page.h"

#include "app/ui/controls/containers.h"
#include "app/ui/controls/scroll_page.h"
#include "app/ui/settings/relay_node_row.h"

namespace quillomar::app {
namespace {

constexpr Text kRelayNode{u"Relay Node", u"中继节点", u"中繼節點"};
constexpr Text kLoading{u"Loading…", u"加载中...", u"載入中…"};
constexpr Text kCurrent{u"Current: %1", u"当前: %1", u"目前：%1"};
constexpr Text kAutomatic{u"The nearest relay is chosen automatically; you can't choose one yet",
                          u"自动选择最近的入口 POP；手动指定暂不可用",
                          u"系統會自動選擇最近的中繼節點；目前無法手動指定"};
constexpr Text kLoadingNodes{u"Loading relay nodes…", u"加载中继节点…", u"載入中繼節點…"};
constexpr Text kNoNodes{u"No relay nodes available", u"暂无可用中继节点", u"沒有可用的中繼節點"};
constexpr Text kDefaultPolicy{u"The system will keep using the default access policy",
                              u"系统会继续保留默认接入策略", u"系統會繼續保留預設接入策略"};

}  // namespace

RelayNodePage::RelayNodePage(RelayNodes& relays)
    : relays_(relays),
      chevron_(new IconView("chevron-right", 12, &AppPalette::label_tertiary)),
      head_(new SettingsRow("relay-nodes", "hdd-stack", kRelayNode, {}, SettingsRow::RowAction::Press,
                            chevron_)),
      nodes_(column({}, {4, 4, 4, 4})),
      body_(make_widget(column({new Divider, nodes_}), "relay-nodes-list")) {
    body_->hide();
    setLayout(column({new Card(column({head_, body_}), 0)}));
    connect(head_, &SettingsRow::clicked, this, [this] {
        body_->setVisible(body_->isHidden());
        chevron_->set_icon(body_->isHidden() ? "chevron-right" : "chevron-up", &AppPalette::label_tertiary);
        if (!body_->isHidden()) ensure_visible(this);
    });
    connect(&relays, &RelayNodes::changed, this, &RelayNodePage::refresh);
    relays.refresh_relay_nodes();
    refresh();
}

void RelayNodePage::refresh() {
    const auto& current = relays_.current_region();
    head_->set_subtitle(relays_.loading() ? LocalizedText(kLoading)
                        : current         ? LocalizedText(kCurrent, {*current})
                                          : LocalizedText(kAutomatic));
    clear(*nodes_);
    show_nodes();
}

void RelayNodePage::show_nodes() {
    if (relays_.loading()) {
        auto* const text =
            new Label("relay-nodes-loading", kLoadingNodes, kBody, &AppPalette::label_secondary);
        text->setContentsMargins(12, 10, 12, 10);
        return add(*nodes_, {text});
    }
    if (relays_.nodes().empty())
        return add(*nodes_, {new SettingsRow("relay-nodes-none", "hdd-stack", kNoNodes, kDefaultPolicy)});
    for (const RelayNode& node : relays_.nodes())
        add(*nodes_, {new RelayNodeRow(node, node.region == relays_.current_region())});
}

}  // namespace quillomar::app

#include "app/core/settings/relay_nodes.h"

#include "app/core/common/coroutine.h"
#include "client/bridge/calls.h"

namespace quillomar::app {

QFuture<void> RelayNodes::refresh_relay_nodes() {
    if (std::exchange(loading_, true)) co_return;
    Q_EMIT changed();
    const auto pops = co_await library_.ask<call::pop_selector_list_pops>();
    const auto selection = co_await library_.ask<call::pop_selector_current_selection>();
    if (pops && selection) {
        nodes_.clear();
        for (const bridge::PopMetadata& pop : *pops)
            nodes_.push_back(
                {QString::fromStdString(pop.region), QString::fromStdString(pop.udp_address), pop.enabled});
        current_region_.reset();
        if (*selection) current_region_ = QString::fromStdString((*selection)->pop.region);
    }
    loading_ = false;
    Q_EMIT changed();
}

}  // namespace quillomar::app

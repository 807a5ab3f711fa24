#include "client/bridge/relay_status.h"

#include <algorithm>
#include <limits>

#include "base/guarded.h"
#include "base/make_leaked.h"
#include "client/bridge/call_errors.h"
#include "client/connect/entry_selection.h"
#include "transport/relay_directory.h"

namespace quillomar::client::bridge {
namespace {

struct RuntimeStatus {
    PopProbeState probe_state = PopProbeState::Idle;
    std::optional<std::string> active_pop = {};
    std::optional<std::uint32_t> rtt_ms = {};
    std::optional<bool> probe_finished = {};
};

base::Guarded<RuntimeStatus>& runtime_status() {
    static auto& status = base::make_leaked<base::Guarded<RuntimeStatus>>();
    return status;
}

std::optional<std::string> display_text(const RuntimeStatus& status) {
    if (status.active_pop) return status.active_pop;
    switch (status.probe_state) {
        case PopProbeState::Ready: return std::nullopt;
        case PopProbeState::Failed: return "未连接";
        case PopProbeState::NoAssignedPops: return "无可用 POP";
        default: return "探测中…";
    }
}

Duration at_least(std::int32_t min, std::int32_t milliseconds) {
    return std::chrono::milliseconds(std::max(min, milliseconds));
}
std::uint32_t count_of(std::int32_t count) { return static_cast<std::uint32_t>(std::max(1, count)); }

}  // namespace

std::string pop_label(const transport::SelectedPop& pop) { return "POP-" + pop.endpoint.region; }

std::optional<std::uint32_t> pop_rtt_ms(const transport::SelectedPop& pop) {
    if (!pop.rtt) return std::nullopt;
    constexpr std::int64_t kMax = std::numeric_limits<std::uint32_t>::max();
    return static_cast<std::uint32_t>(std::clamp<std::int64_t>(*pop.rtt / 1ms, 0, kMax));
}

void note_pop_in_use(const transport::SelectedPop& pop) {
    runtime_status().set({PopProbeState::Ready, pop_label(pop), pop_rtt_ms(pop), true});
}

std::optional<std::string> quillomar_get_active_pop() { return display_text(runtime_status().get()); }

PopProbeStatus quillomar_get_pop_probe_status() {
    const RuntimeStatus status = runtime_status().get();
    return {.state = status.probe_state,
            .display_text = display_text(status).value_or("探测中…"),
            .failed = status.probe_state == PopProbeState::Failed,
            .probe_finished = status.probe_finished,
            .rtt_ms = status.rtt_ms};
}

std::optional<std::uint32_t> quillomar_get_pop_rtt_ms() { return runtime_status().get().rtt_ms; }

Outcome<ConnectErrorInfo> quillomar_probe_active_pop(const AccountSession&) {
    runtime_status().set({.probe_state = PopProbeState::Probing});
    const auto choice = EntrySelection::instance().choose_entry_pop(
        transport::builtin_directory(), build_selector_config(pop_selector_config_dto_default()), true);
    const auto answered = [](const transport::EntryProbeOutcome& relay) { return relay.rtt.has_value(); };
    if (choice && std::ranges::any_of(choice->outcomes, answered)) {
        note_pop_in_use(choice->selected);
        return {};
    }
    runtime_status().set({.probe_state = PopProbeState::Failed, .probe_finished = true});
    const std::string why = choice ? "no relay has answered" : base::debug(choice.error());
    return fail(from_connect_error(transport::connect_error::PopSelector{why}));
}

transport::PopSelectorConfig build_selector_config(const PopSelectorConfigDto& settings) {
    return {.pinned_region = settings.pinned_region,
            .samples_per_pop = count_of(settings.samples_per_pop),
            .sample_timeout = at_least(1, settings.sample_timeout_ms),
            .reprobe_interval = at_least(1, settings.reprobe_interval_ms),
            .strong_sticky_rtt = at_least(0, settings.strong_sticky_rtt_ms),
            .degraded_rtt_ratio = settings.degraded_rtt_ratio,
            .min_rtt_improvement = at_least(0, settings.min_rtt_improvement_ms),
            .min_relative_improvement = settings.min_relative_improvement,
            .confirm_rounds = count_of(settings.confirm_rounds),
            .failure_rounds = count_of(settings.failure_rounds),
            .switch_cooldown = at_least(0, settings.switch_cooldown_ms)};
}

PopSelectorConfigDto pop_selector_config_dto_default() { return {}; }

std::vector<PopMetadata> pop_selector_list_pops() {
    std::vector<PopMetadata> pops;
    for (const auto& entry : transport::builtin_directory().entries) {
        pops.push_back({entry.region, entry.udp_addr, entry.udp_addr_literal, entry.tcp_addr, entry.enabled});
    }
    return pops;
}

Outcome<ConnectErrorInfo> pop_selector_manual_pin(const std::string& pop_id) {
    return fail(ConnectErrorInfo{ConnectErrorKind::PopSelector, "pop_pin_unavailable",
                                 "手动指定入口 POP 暂不可用(当前版本自动选择最近的入口 POP):" + pop_id});
}

std::optional<SelectedPop> pop_selector_current_selection() { return std::nullopt; }

}  // namespace quillomar::client::bridge

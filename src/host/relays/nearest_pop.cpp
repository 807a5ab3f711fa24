#include "host/relays/nearest_pop.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "base/environment.h"
#include "transport/entry_probing.h"
#include "transport/persisted_selection.h"
#include "transport/relay_directory.h"

namespace quillomar::host {
namespace {

constexpr Duration kNameLookupTimeout = 10s;

}  // namespace

bool register_nearest_only() {
    constexpr std::array<std::string_view, 4> kOn = {"1", "true", "TRUE", "yes"};
    const auto setting = base::trimmed_environment("QUILLOMAR_HOST_REGISTER_NEAREST_ONLY");
    return setting && std::find(kOn.begin(), kOn.end(), *setting) != kOn.end();
}

std::optional<std::string> pop_pin_mode() { return base::trimmed_environment("QUILLOMAR_HOST_POP_PIN"); }

std::optional<std::filesystem::path> selected_pop_state_path() {
    const auto folder = base::state_folder();
    return folder ? std::optional(*folder / "selected-pop-host.state") : std::nullopt;
}

std::string NearestPopOutcome::rtt_text() const { return rtt ? std::to_string(*rtt / 1ms) : "none"; }

std::expected<std::unique_ptr<NearestPopPlan>, transport::PopSelectorError> NearestPopPlan::create(
    const protocol::PopDirectoryPayload& directory, const std::optional<std::string>& pin,
    std::optional<std::filesystem::path> state_path) {
    std::optional<std::string> persisted;
    if (state_path) {
        const auto selection = transport::load_persisted_selection(*state_path);
        const auto* entry = selection ? directory.find_region(selection->selected_pop) : nullptr;
        if (entry && entry->enabled) persisted = entry->region;
    }
    const transport::PopSelectorConfig config{.pinned_region = pin};
    TRY(auto selector, transport::PopSelector::create(directory, config, persisted));
    return std::unique_ptr<NearestPopPlan>(new NearestPopPlan(std::move(selector), config,
                                                              transport::enabled_pops(directory),
                                                              std::move(state_path), std::move(persisted)));
}

NearestPopPlan::NearestPopPlan(transport::PopSelector selector, transport::PopSelectorConfig config,
                               std::vector<protocol::PopEndpoint> candidates,
                               std::optional<std::filesystem::path> state_path,
                               std::optional<std::string> applied)
    : selector_(std::move(selector)),
      config_(std::move(config)),
      candidates_(std::move(candidates)),
      state_path_(std::move(state_path)),
      applied_(std::move(applied)) {}

NearestPopPlan::Outcome NearestPopPlan::select_nearest_pop(Instant now) {
    last_probe_ = now;
    return apply(probe_pops(), now);
}

std::optional<NearestPopPlan::Outcome> NearestPopPlan::poll_reprobe(Instant now) {
    if (const auto measurements = measured_.try_recv()) return apply(*measurements, now);
    if (now - last_probe_ < config_.reprobe_interval || !probing_.finished()) return std::nullopt;
    last_probe_ = now;
    auto thread = base::Thread::start("quillomar-host-pop-reprobe", [this] { measured_.send(probe_pops()); });
    if (thread) probing_ = *std::move(thread);
    return std::nullopt;
}

NearestPopPlan::Measurements NearestPopPlan::probe_pops() const {
    const Duration window = config_.sample_timeout * config_.samples_per_pop + kNameLookupTimeout;
    const auto outcomes = transport::probe_entry_round(candidates_, config_, {.window = window});
    return {outcomes.begin(), outcomes.end()};
}

NearestPopPlan::Outcome NearestPopPlan::apply(const Measurements& measurements, Instant now) {
    TRY(const transport::SelectedPop selected, selector_.select(measurements, now));
    const std::string& name = selected.endpoint.region;
    const bool moved = applied_ != name;
    if (moved && state_path_) {
        const auto saved =
            transport::save_persisted_selection(*state_path_, {name, base::unix_time_ms() / 1000});
        if (!saved) {
            fmt::print(stderr, "[register][nearest] persist selection to {} failed: {}\n",
                       state_path_->string(), base::debug(saved.error()));
        }
    }
    applied_ = name;
    return NearestPopOutcome{name, selected.rtt, selected.reason, moved || selected.switched};
}

}  // namespace quillomar::host

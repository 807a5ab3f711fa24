#include "client/connect/entry_selection.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/environment.h"
#include "base/make_leaked.h"
#include "base/thread.h"
#include "transport/persisted_selection.h"
#include "transport/relay_directory.h"

namespace quillomar::client {
namespace {

constexpr std::uint32_t kMinSamples = 5;
constexpr std::uint32_t kMaxSamples = 10;
constexpr std::uint64_t kPersistedLifetimeSeconds = 86'400;

std::uint64_t unix_seconds() { return base::unix_time_ms() / 1000; }

/// Returns the relay of the last run, or std::nullopt if that was too long ago.
std::optional<std::string> persisted_region(const protocol::PopDirectoryPayload& directory) {
    const auto last = transport::load_persisted_selection(default_state_path());
    const auto* entry = last ? directory.find_region(last->selected_pop) : nullptr;
    const std::uint64_t now = unix_seconds();
    if (!entry || !entry->enabled || now > last->selected_at + kPersistedLifetimeSeconds) return std::nullopt;
    return entry->region;
}

transport::PopSelectorConfig for_entry(transport::PopSelectorConfig config) {
    config.samples_per_pop = std::clamp(config.samples_per_pop, kMinSamples, kMaxSamples);
    config.failure_rounds = 1;  // switch immediately if the relay fails, because the user is waiting
    return config;
}

void persist(const std::string& region) {
    const auto saved = transport::save_persisted_selection(default_state_path(), {region, unix_seconds()});
    if (saved) return;
    fmt::print(stderr, "quillomar entry POP choice not persisted: {}\n", base::debug(saved.error()));
}

}  // namespace

std::filesystem::path default_state_path() {
    return base::application_support_folder() / "selected-pop.state";
}

EntrySelection& EntrySelection::instance() {
    static auto& selection = base::make_leaked<EntrySelection>();
    return selection;
}

EntrySelection::Result EntrySelection::choose_entry_pop(const protocol::PopDirectoryPayload& directory,
                                                        transport::PopSelectorConfig config, bool persistent,
                                                        const transport::ProbeTiming& timing,
                                                        const transport::ProbeResolver& resolve) {
    const auto pops = transport::enabled_pops(directory);
    if (pops.empty()) return fail(transport::pop_selector_error::NoEnabledPops{});
    config = for_entry(std::move(config));
    auto outcomes = transport::probe_entry_round(pops, config, timing, resolve);

    const std::vector<transport::PopMeasurement> measurements(outcomes.begin(), outcomes.end());
    const auto last = persistent ? persisted_region(directory) : std::nullopt;
    TRY(auto selected, decide(directory, config, measurements, last));
    if (persistent) persist(selected.endpoint.region);
    return EntryChoice{std::move(outcomes), std::move(selected)};
}

std::expected<transport::SelectedPop, transport::PopSelectorError> EntrySelection::decide(
    const protocol::PopDirectoryPayload& directory, const transport::PopSelectorConfig& config,
    const std::vector<transport::PopMeasurement>& measurements,
    const std::optional<std::string>& persisted_region) {
    std::lock_guard lock(installed_lock_);
    if (!is_installed_for(directory, config)) {
        TRY(auto selector, transport::PopSelector::create(directory, config, persisted_region));
        installed_.reset();
        installed_.emplace(Installed{directory, config, std::move(selector)});
    }
    return installed_->selector.select(measurements, base::monotonic_now());
}

std::optional<protocol::PopEndpoint> EntrySelection::current(const protocol::PopDirectoryPayload& directory,
                                                             const transport::PopSelectorConfig& config,
                                                             bool persistent) {
    std::optional<std::string> region = config.pinned_region;
    if (!region) {
        std::lock_guard lock(installed_lock_);
        if (is_installed_for(directory, for_entry(config))) {
            region = installed_->selector.current();
        } else if (persistent) {
            region = persisted_region(directory);
        }
    }
    const auto* entry = region ? directory.find_region(*region) : nullptr;
    return entry && entry->enabled ? std::optional(*entry) : std::nullopt;
}

BackgroundRelaySelection::BackgroundRelaySelection(const protocol::PopDirectoryPayload& directory,
                                                   const transport::PopSelectorConfig& config, bool persist,
                                                   const std::string& current_region) {
    auto choose = [=, shared = shared_] {
        auto choice = EntrySelection::instance().choose_entry_pop(directory, config, persist);
        if (choice && choice->selected.endpoint.region != current_region)
            shared->prefers_another.request_stop();
        shared->choice.send(std::move(choice));
    };
    auto thread = base::Thread::start("entry-choice", choose);
    if (thread) {
        thread->detach();
    } else {
        choose();
    }
}

EntrySelection::Result BackgroundRelaySelection::take() const { return *shared_->choice.recv(); }

}  // namespace quillomar::client

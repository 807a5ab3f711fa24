#pragma once

#include <filesystem>
#include <mutex>
#include <stop_token>

#include "base/channel.h"
#include "transport/entry_probing.h"

namespace quillomar::client {

struct EntryChoice {
    std::vector<transport::EntryProbeOutcome> outcomes;  ///< one per enabled relay of the directory
    transport::SelectedPop selected;
};

/// Chooses the relay through which this controller enters the relay network. Measures all relays each time,
/// but keeps the current one, even in the next run, unless another one is clearly better. So the current
/// relay can be used while the others are still being measured. Thread-safe.
class EntrySelection {
 public:
    using Result = std::expected<EntryChoice, transport::PopSelectorError>;

    static EntrySelection& instance();

    /// If `persist` is true, considers the choice of the last run and saves the new one.
    Result choose_entry_pop(const protocol::PopDirectoryPayload& directory,
                            transport::PopSelectorConfig config, bool persist,
                            const transport::ProbeTiming& timing = {},
                            const transport::ProbeResolver& resolve = base::look_up_ipv4);

    /// Returns the relay that was chosen last, or std::nullopt if it is no longer enabled or was chosen too
    /// long ago.
    std::optional<protocol::PopEndpoint> current(const protocol::PopDirectoryPayload& directory,
                                                 const transport::PopSelectorConfig& config, bool persist);

 private:
    struct Installed {
        protocol::PopDirectoryPayload directory;
        transport::PopSelectorConfig config;
        transport::PopSelector selector;
    };

    std::expected<transport::SelectedPop, transport::PopSelectorError> decide(
        const protocol::PopDirectoryPayload& directory, const transport::PopSelectorConfig& config,
        const std::vector<transport::PopMeasurement>& measurements,
        const std::optional<std::string>& persisted_region);

    bool is_installed_for(const protocol::PopDirectoryPayload& directory,
                          const transport::PopSelectorConfig& config) const {
        return installed_ && installed_->directory == directory && installed_->config == config;
    }

    std::mutex installed_lock_;
    std::optional<Installed> installed_;  ///< for the latest directory and configuration
};

/// Measures the relays and chooses one on another thread, while the relay of `current_region` is already
/// being used.
class BackgroundRelaySelection {
 public:
    BackgroundRelaySelection(const protocol::PopDirectoryPayload& directory,
                             const transport::PopSelectorConfig& config, bool persist,
                             const std::string& current_region);

    /// Stop is requested when a different relay was chosen.
    std::stop_token prefers_another() const { return shared_->prefers_another.get_token(); }
    /// Blocks until the relay was chosen.
    EntrySelection::Result take() const;

 private:
    struct Shared {
        std::stop_source prefers_another;
        base::Channel<EntrySelection::Result> choice;
    };
    /// shared with the thread, which may run longer than this object exists
    std::shared_ptr<Shared> shared_ = std::make_shared<Shared>();
};

/// Returns the path of the file that contains the last choice.
std::filesystem::path default_state_path();

}  // namespace quillomar::client

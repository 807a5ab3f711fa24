#pragma once

#include <filesystem>
#include <mutex>
#include <stop_token>

#include "base/channel.h"
#include "transport/entry_probing.h"

namespace quillomar::client {

struct EntryChoice {
    std::vector<transport::EntryProbeOutcome> outcomes;  ///< one for each enabled relay of the directory
    transport::SelectedPop selected;
};

/// Chooses the relay through which this controller enters the network. It measures all of them each time, but
/// stays with one for as long as that is good, also in the next run: that one can be asked meanwhile. Any
/// thread may call it.
class EntrySelection {
 public:
    using Result = std::expected<EntryChoice, transport::PopSelectorError>;

    static EntrySelection& of_process();

    /// `persist`: the choice is taken from the last run and kept for the next.
    Result choose_entry_pop(const protocol::PopDirectoryPayload& directory,
                            transport::PopSelectorConfig config, bool persist,
                            const transport::ProbeTiming& timing = {},
                            const transport::ProbeResolver& resolve = base::look_up_ipv4);

    /// The relay that was chosen last, as far as it may be used still.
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
    std::optional<Installed> installed_;  ///< for the directory and configuration that came last
};

/// The process's next choice, made on a thread of its own while this relay is asked already.
class ChoiceMeanwhile {
 public:
    ChoiceMeanwhile(const protocol::PopDirectoryPayload& directory,
                    const transport::PopSelectorConfig& config, bool persist, const std::string& asked);

    /// Comes when the choice falls on another relay.
    std::stop_token prefers_another() const { return made_->prefers_another.get_token(); }
    /// Waits until it is made.
    EntrySelection::Result take() const;

 private:
    struct Made {
        std::stop_source prefers_another;
        base::Channel<EntrySelection::Result> choice;
    };
    std::shared_ptr<Made> made_ = std::make_shared<Made>();  ///< the thread may be the last to have it
};

/// Where the choice is kept between two runs.
std::filesystem::path default_state_path();

}  // namespace quillomar::client

#pragma once

#include <filesystem>
#include <mutex>

#include "transport/entry_probing.h"

namespace quillomar::client {

struct EntryChoice {
    std::vector<transport::EntryProbeOutcome> outcomes;  ///< one for each enabled relay of the directory
    transport::SelectedPop selected;
};

/// Chooses the relay through which this controller enters the network. It measures all of them each time, but
/// stays with one for as long as that is good, also in the next run. Any thread may call it.
class EntrySelection {
 public:
    using Result = std::expected<EntryChoice, transport::PopSelectorError>;

    static EntrySelection& of_process();

    /// `persist`: the choice is taken from the last run and kept for the next.
    Result choose_entry_pop(const protocol::PopDirectoryPayload& directory,
                            transport::PopSelectorConfig config, bool persist,
                            const transport::ProbeTiming& timing = {},
                            const transport::ProbeResolver& resolve = base::look_up_ipv4);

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

    std::mutex installed_lock_;
    std::optional<Installed> installed_;  ///< for the directory and configuration that came last
};

/// Where the choice is kept between two runs.
std::filesystem::path default_state_path();

}  // namespace quillomar::client

#pragma once

#include <filesystem>

#include "base/channel.h"
#include "base/thread.h"
#include "transport/pop_selector.h"

/// A host may register with the nearest relay only. It measures them all at its start, and from then on every
/// 90 seconds.
namespace quillomar::host {

/// QUILLOMAR_HOST_REGISTER_NEAREST_ONLY
bool register_nearest_only();
/// The only relay to use, if QUILLOMAR_HOST_POP_PIN names one.
std::optional<std::string> pop_pin_mode();
/// Where the choice is kept for the next start.
std::optional<std::filesystem::path> selected_pop_state_path();

struct NearestPopOutcome {
    std::string name;
    std::optional<Duration> rtt;
    std::string_view reason;
    bool switched;  ///< the host must register elsewhere than so far

    /// "rtt_ms" in log lines.
    std::string rtt_text() const;
};

class NearestPopPlan {
 public:
    using Outcome = std::expected<NearestPopOutcome, transport::PopSelectorError>;

    static std::expected<std::unique_ptr<NearestPopPlan>, transport::PopSelectorError> create(
        const protocol::PopDirectoryPayload& directory, const std::optional<std::string>& pin,
        std::optional<std::filesystem::path> state_path);

    /// Measures now, which takes seconds when a relay doesn't answer.
    Outcome select_nearest_pop(Instant now);
    /// Measures in the background when it is time; gives what has come of it, once.
    std::optional<Outcome> poll_reprobe(Instant now);

 private:
    using Measurements = std::vector<transport::PopMeasurement>;

    NearestPopPlan(transport::PopSelector selector, transport::PopSelectorConfig config,
                   std::vector<protocol::PopEndpoint> candidates,
                   std::optional<std::filesystem::path> state_path, std::optional<std::string> applied);
    Measurements probe_pops() const;
    Outcome apply(const Measurements& measurements, Instant now);

    transport::PopSelector selector_;
    const transport::PopSelectorConfig config_;
    const std::vector<protocol::PopEndpoint> candidates_;
    const std::optional<std::filesystem::path> state_path_;
    std::optional<std::string> applied_;  // where the host registers
    Instant last_probe_;
    base::Channel<Measurements> measured_;
    base::Thread probing_;
};

}  // namespace quillomar::host

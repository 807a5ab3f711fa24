#pragma once

#include <filesystem>

#include "base/channel.h"
#include "base/thread.h"
#include "transport/pop_selector.h"

/// Selects the nearest relay, for hosts that are configured to register only with that one. The host measures
/// all relays at startup and then every 90 seconds.
namespace quillomar::host {

/// Returns true if QUILLOMAR_HOST_REGISTER_NEAREST_ONLY is set.
bool register_nearest_only();
/// Returns the region of the only relay to use, if QUILLOMAR_HOST_POP_PIN is set.
std::optional<std::string> pop_pin_mode();
/// Returns the file that stores the selection for the next start.
std::optional<std::filesystem::path> selected_pop_state_path();

struct NearestPopOutcome {
    std::string name;
    std::optional<Duration> rtt;
    std::string_view reason;
    bool switched;  ///< true if the host must register with another relay than before

    /// Returns the value of "rtt_ms" for log lines.
    std::string rtt_text() const;
};

class NearestPopPlan {
 public:
    using Outcome = std::expected<NearestPopOutcome, transport::PopSelectorError>;

    static std::expected<std::unique_ptr<NearestPopPlan>, transport::PopSelectorError> create(
        const protocol::PopDirectoryPayload& directory, const std::optional<std::string>& pin,
        std::optional<std::filesystem::path> state_path);

    /// Measures all relays and selects one. Blocks for seconds if a relay doesn't answer.
    Outcome select_nearest_pop(Instant now);
    /// Starts a measurement in the background if one is due. Returns the result of a finished one, once.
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
    std::optional<std::string> applied_;  // relay with which the host is registered
    Instant last_probe_;
    base::Channel<Measurements> measured_;
    base::Thread probing_;
};

}  // namespace quillomar::host

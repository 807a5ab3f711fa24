#pragma once

#include <deque>
#include <span>

#include "base/clock.h"
#include "base/io_error.h"
#include "protocol/relay/pop_directory.h"

/// Selects a relay by its round-trip time. Avoids frequent changes: another relay must be clearly better
/// several times in a row, or the current one must fail, and the number of switches is limited.
namespace quillomar::transport {

struct PopSelectorConfig {
    std::optional<std::string> pinned_region = {};  ///< use only this region

    // Probing
    std::uint32_t samples_per_pop = 3;
    Duration sample_timeout = 800ms;  ///< maximum wait for an answer
    Duration reprobe_interval = 90s;  ///< for programs that use a relay for a long time

    // Acceptable quality. The current relay is degraded if its RTT reaches one of the last two limits.
    double max_loss = 0.2;
    Duration loss_penalty_unit = 1s;  ///< penalty for a loss of 100 %
    Duration strong_sticky_rtt = 200ms;
    double degraded_rtt_ratio = 3.0;  ///< ratio to the lowest RTT of the current relay

    // Conditions for a switch
    Duration min_rtt_improvement = 30ms;
    double min_relative_improvement = 0.25;
    std::uint32_t confirm_rounds = 3;
    std::uint32_t degraded_rounds = 3;
    std::uint32_t failure_rounds = 2;
    Duration switch_cooldown = 300s;
    std::uint32_t switch_budget = 3;  ///< per hour
    DEBUG_FIELDS(PopSelectorConfig, pinned_region, samples_per_pop, sample_timeout, reprobe_interval,
                 max_loss, loss_penalty_unit, strong_sticky_rtt, degraded_rtt_ratio, min_rtt_improvement,
                 min_relative_improvement, confirm_rounds, degraded_rounds, failure_rounds, switch_cooldown,
                 switch_budget)
};

/// The measured distance to a relay.
struct PopMeasurement {
    std::string region;
    std::optional<Duration> rtt;  ///< std::nullopt if the relay hasn't answered
    double loss = 1.0;
    DEBUG_FIELDS(PopMeasurement, region, rtt, loss)
};

/// Returns a score for comparing relays that have answered. Lower is better.
Duration measurement_score(const PopMeasurement& measurement, const PopSelectorConfig& config);

struct SelectedPop {
    protocol::PopEndpoint endpoint;
    std::optional<Duration> rtt;
    std::string_view reason;
    bool switched = false;
    DEBUG_FIELDS(SelectedPop, endpoint, rtt, reason, switched)
};

namespace pop_selector_error {
struct NoEnabledPops {
    DEBUG_NAME(NoEnabledPops)
};
struct InvalidPin {
    std::string region;
    DEBUG_PAYLOAD(InvalidPin, region)
};
struct BadPersistedState {
    DEBUG_NAME(BadPersistedState)
};
struct Io {
    base::IoError error;
    DEBUG_PAYLOAD(Io, error)
};
}  // namespace pop_selector_error
using PopSelectorError = std::variant<pop_selector_error::NoEnabledPops, pop_selector_error::InvalidPin,
                                      pop_selector_error::BadPersistedState, pop_selector_error::Io>;

class PopSelector {
 public:
    /// Starts with the relay of the previous run, if there is one.
    static std::expected<PopSelector, PopSelectorError> create(protocol::PopDirectoryPayload directory,
                                                               PopSelectorConfig config,
                                                               std::optional<std::string> persisted_region);

    /// Returns the last selected relay, or the one of the previous run if there was no selection yet.
    const std::optional<std::string>& current() const { return current_; }

    /// Selects a relay after another round of probes.
    std::expected<SelectedPop, PopSelectorError> select(std::span<const PopMeasurement> measurements,
                                                        Instant now);

 private:
    using Selection = std::expected<SelectedPop, PopSelectorError>;
    struct Reachable {
        std::string region;
        std::optional<Duration> rtt;
    };
    PopSelector(protocol::PopDirectoryPayload directory, PopSelectorConfig config,
                std::optional<std::string> current)
        : directory_(std::move(directory)), config_(std::move(config)), current_(std::move(current)) {}

    bool is_enabled(std::string_view region) const;
    bool is_lossy(const PopMeasurement& measurement) const { return measurement.loss > config_.max_loss; }
    std::optional<Reachable> best_reachable(std::span<const PopMeasurement> measurements) const;

    Selection after_good_round(Duration rtt, const Reachable& best, Instant now);
    /// `measured` is nullptr if the current relay wasn't probed at all.
    Selection after_failed_round(const PopMeasurement* measured, const Reachable& best, Instant now);

    Selection selected(const std::string& region, std::optional<Duration> rtt, std::string_view reason,
                       bool switched) const;
    Selection stay(std::optional<Duration> rtt, std::string_view reason) const {
        return selected(*current_, rtt, reason, false);
    }
    Selection commit_switch(const Reachable& best, Instant now, std::string_view reason);
    void make_current(const Reachable& best, Instant now);
    void prune_switch_history(Instant now);
    bool budget_spent(Instant now);
    void track_candidate(const std::string& region);
    void reset_candidate();

    protocol::PopDirectoryPayload directory_;
    PopSelectorConfig config_;
    std::optional<std::string> current_;
    std::optional<Duration> baseline_;  // lowest RTT of the current relay
    std::optional<std::string> candidate_;
    std::uint32_t candidate_rounds_ = 0;
    std::optional<Instant> last_switch_;
    std::deque<Instant> switches_;
    std::uint32_t failed_rounds_ = 0;
    std::uint32_t unmeasured_rounds_ = 0;
    std::uint32_t degraded_rounds_ = 0;
};

}  // namespace quillomar::transport

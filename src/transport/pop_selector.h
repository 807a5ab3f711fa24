#pragma once

#include <deque>
#include <span>

#include "base/clock.h"
#include "base/io_error.h"
#include "protocol/relay/pop_directory.h"

/// Which relay to use, given how far away each one is. The choice is sticky: another relay must be clearly
/// and repeatedly better, or the current one fail, and switches are limited.
namespace quillomar::transport {

struct PopSelectorConfig {
    std::optional<std::string> pinned_region = {};  ///< the only one to use

    // Probing
    std::uint32_t samples_per_pop = 3;
    Duration sample_timeout = 800ms;  ///< how long a reply may take
    Duration reprobe_interval = 90s;  ///< for those who keep a relay for long

    // What is good enough
    double max_loss = 0.2;
    Duration loss_penalty_unit = 1s;  ///< what losing everything counts as
    Duration strong_sticky_rtt = 200ms;
    double degraded_rtt_ratio = 3.0;  ///< to the best that the current relay has been

    // When to switch
    Duration min_rtt_improvement = 30ms;
    double min_relative_improvement = 0.25;
    std::uint32_t confirm_rounds = 3;
    std::uint32_t degraded_rounds = 3;
    std::uint32_t failure_rounds = 2;
    Duration switch_cooldown = 300s;
    std::uint32_t switch_budget = 3;  ///< in an hour
    DEBUG_FIELDS(PopSelectorConfig, pinned_region, samples_per_pop, sample_timeout, reprobe_interval,
                 max_loss, loss_penalty_unit, strong_sticky_rtt, degraded_rtt_ratio, min_rtt_improvement,
                 min_relative_improvement, confirm_rounds, degraded_rounds, failure_rounds, switch_cooldown,
                 switch_budget)
};

/// How far away a relay is.
struct PopMeasurement {
    std::string region;
    std::optional<Duration> rtt;  ///< nothing: it hasn't answered
    double loss = 1.0;
    DEBUG_FIELDS(PopMeasurement, region, rtt, loss)
};

/// The figure by which relays that have answered are compared: the lower the better.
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
    /// Begins with the relay of a former run, if there is one.
    static std::expected<PopSelector, PopSelectorError> create(protocol::PopDirectoryPayload directory,
                                                               PopSelectorConfig config,
                                                               std::optional<std::string> persisted_region);

    /// The last choice; before the first one, that of a former run.
    const std::optional<std::string>& current() const { return current_; }

    /// The choice after one more round of probes.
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
    /// `measured` is nothing when the current relay wasn't probed at all.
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
    std::optional<Duration> baseline_;  // the least that the current relay has measured
    std::optional<std::string> candidate_;
    std::uint32_t candidate_rounds_ = 0;
    std::optional<Instant> last_switch_;
    std::deque<Instant> switches_;
    std::uint32_t failed_rounds_ = 0;
    std::uint32_t unmeasured_rounds_ = 0;
    std::uint32_t degraded_rounds_ = 0;
};

}  // namespace quillomar::transport

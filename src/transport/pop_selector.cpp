#include "transport/pop_selector.h"

#include <algorithm>
#include <cmath>

#include "base/result.h"

namespace quillomar::transport {
namespace {

using namespace pop_selector_error;

constexpr Duration kBudgetPeriod = 3600s;
constexpr std::uint32_t kMaxUnmeasured = 3;

const PopMeasurement* measurement_of(std::string_view region, std::span<const PopMeasurement> measurements) {
    const auto found = std::find_if(measurements.begin(), measurements.end(),
                                    [&](const PopMeasurement& each) { return each.region == region; });
    return found == measurements.end() ? nullptr : &*found;
}

double ratio(Duration of, Duration to) {
    return static_cast<double>(of.count()) / static_cast<double>(to.count());
}

}  // namespace

Duration measurement_score(const PopMeasurement& measurement, const PopSelectorConfig& config) {
    const double excess = std::clamp(measurement.loss, 0.0, 1.0) - std::clamp(config.max_loss, 0.0, 1.0);
    const double penalty = excess > 0 ? static_cast<double>(config.loss_penalty_unit.count()) * excess : 0;
    return *measurement.rtt + Duration(std::llround(penalty));
}

std::expected<PopSelector, PopSelectorError> PopSelector::create(
    protocol::PopDirectoryPayload directory, PopSelectorConfig config,
    std::optional<std::string> persisted_region) {
    PopSelector selector(std::move(directory), std::move(config), std::move(persisted_region));
    const auto& entries = selector.directory_.entries;
    if (std::none_of(entries.begin(), entries.end(), [](const auto& entry) { return entry.enabled; })) {
        return fail(NoEnabledPops{});
    }
    const auto& pin = selector.config_.pinned_region;
    if (pin && !selector.is_enabled(*pin)) return fail(InvalidPin{*pin});
    return selector;
}

PopSelector::Selection PopSelector::select(std::span<const PopMeasurement> measurements, Instant now) {
    if (config_.pinned_region) {
        current_ = config_.pinned_region;
        const PopMeasurement* measured = measurement_of(*current_, measurements);
        return stay(measured ? measured->rtt : std::nullopt, "manual_pin");
    }
    const auto best = best_reachable(measurements);
    if (!best) return fail(NoEnabledPops{});
    if (!current_) {
        make_current(*best, now);
        return selected(best->region, best->rtt, "initial", true);
    }
    const PopMeasurement* measured = measurement_of(*current_, measurements);
    if (!measured) {
        if (is_enabled(*current_) && ++unmeasured_rounds_ <= kMaxUnmeasured) return stay({}, "unmeasured");
        return after_failed_round(nullptr, *best, now);
    }
    unmeasured_rounds_ = 0;
    if (!measured->rtt || is_lossy(*measured)) return after_failed_round(measured, *best, now);
    return after_good_round(*measured->rtt, *best, now);
}

PopSelector::Selection PopSelector::after_good_round(Duration rtt, const Reachable& best, Instant now) {
    failed_rounds_ = 0;
    baseline_ = std::min(baseline_.value_or(rtt), rtt);
    if (best.region == *current_) {
        reset_candidate();
        return stay(rtt, "current_best");
    }
    // Both values exist: this relay has answered, so the best one has, too.
    const Duration gain = rtt - *best.rtt;
    const bool improved = gain >= Duration(0) && gain >= config_.min_rtt_improvement &&
                          !(ratio(gain, rtt) < config_.min_relative_improvement);
    const bool degraded =
        rtt >= config_.strong_sticky_rtt || !(ratio(rtt, *baseline_) < config_.degraded_rtt_ratio);
    degraded_rounds_ = degraded ? degraded_rounds_ + 1 : 0;
    if (!improved && !degraded) {
        reset_candidate();
        return stay(rtt, "strong_sticky");
    }
    const bool failing = degraded_rounds_ >= config_.degraded_rounds;
    if (!failing) {
        track_candidate(best.region);
        if (last_switch_ && now - *last_switch_ < config_.switch_cooldown) return stay(rtt, "cooldown");
        if (candidate_rounds_ < config_.confirm_rounds) return stay(rtt, "confirming");
    }
    if (budget_spent(now)) return stay(rtt, "switch_budget");
    return commit_switch(best, now, failing ? "degraded_failover" : "confirmed_switch");
}

PopSelector::Selection PopSelector::after_failed_round(const PopMeasurement* measured, const Reachable& best,
                                                       Instant now) {
    const auto rtt = measured ? measured->rtt : std::nullopt;
    if (++failed_rounds_ < config_.failure_rounds) {
        return stay(rtt, !measured || is_lossy(*measured) ? "current_loss_sticky" : "current_failed_sticky");
    }
    if (best.region == *current_) return stay(rtt, "no_alternative");
    // the budget doesn't prevent a switch away from a relay that no longer answers
    if (rtt && budget_spent(now)) return stay({}, "switch_budget");
    return commit_switch(best, now, "failover");
}

bool PopSelector::is_enabled(std::string_view region) const {
    const protocol::PopEndpoint* entry = directory_.find_region(region);
    return entry && entry->enabled;
}

std::optional<PopSelector::Reachable> PopSelector::best_reachable(
    std::span<const PopMeasurement> measurements) const {
    const PopMeasurement* best = nullptr;
    const auto rank = [&](const PopMeasurement& each) {
        return std::pair(is_lossy(each), measurement_score(each, config_));
    };
    std::optional<std::string> first_enabled;
    for (const protocol::PopEndpoint& entry : directory_.entries) {
        if (!entry.enabled) continue;
        if (!first_enabled) first_enabled = entry.region;
        const PopMeasurement* measured = measurement_of(entry.region, measurements);
        if (measured && measured->rtt && (!best || rank(*measured) < rank(*best))) best = measured;
    }
    if (best) return Reachable{best->region, best->rtt};
    const auto& fallback = current_ ? current_ : first_enabled;
    return fallback ? std::optional(Reachable{*fallback, std::nullopt}) : std::nullopt;
}

PopSelector::Selection PopSelector::selected(const std::string& region, std::optional<Duration> rtt,
                                             std::string_view reason, bool switched) const {
    if (!is_enabled(region)) return fail(NoEnabledPops{});
    return SelectedPop{*directory_.find_region(region), rtt, reason, switched};
}

PopSelector::Selection PopSelector::commit_switch(const Reachable& best, Instant now,
                                                  std::string_view reason) {
    prune_switch_history(now);
    switches_.push_back(now);
    make_current(best, now);
    return selected(best.region, best.rtt, reason, true);
}

void PopSelector::make_current(const Reachable& best, Instant now) {
    current_ = best.region;
    last_switch_ = now;
    failed_rounds_ = unmeasured_rounds_ = degraded_rounds_ = 0;
    reset_candidate();
    if (best.rtt) baseline_ = best.rtt;
}

void PopSelector::prune_switch_history(Instant now) {
    while (!switches_.empty() && now - switches_.front() >= kBudgetPeriod) switches_.pop_front();
}

bool PopSelector::budget_spent(Instant now) {
    prune_switch_history(now);
    return switches_.size() >= config_.switch_budget;
}

void PopSelector::track_candidate(const std::string& region) {
    if (candidate_ != region) reset_candidate();
    candidate_ = region;
    ++candidate_rounds_;
}

void PopSelector::reset_candidate() {
    candidate_.reset();
    candidate_rounds_ = 0;
}

}  // namespace quillomar::transport

#include "host/relays/relay_link.h"

#include <fmt/format.h>

#include "host/trust/trust_state.h"

namespace quillomar::host {
namespace {

constexpr Duration kRoundEvery = 20s;
constexpr Duration kKeepaliveEvery = 15s;
constexpr Duration kLookEvery = 1s;
constexpr Duration kSameReason = 600s;
constexpr Duration kLongSuspension = 10s;
constexpr base::Backoff kRefusedBackoff{10s, 300s};

}  // namespace

RelayLink::RelayLink(Setup setup, const HostSocket& listener)
    : all_pops_(std::move(setup.pops)),
      pops_(setup.selected ? filter_pops_by_region(all_pops_, setup.selected->name) : all_pops_),
      nearest_(std::move(setup.nearest)),
      selected_(std::move(setup.selected)),
      voice_(setup.host, setup.session.connection_id, listener.sender(), setup.clock),
      registrations_(voice_, *materials_),
      presence_(voice_, listener.local_addr().port),
      punches_(listener.udp_socket(), setup.session.connection_id),
      preparation_(std::move(setup.fetch_material)),
      attaches_({.host = setup.host,
                 .materials = materials_,
                 .session = std::move(setup.session),
                 .clock = setup.clock,
                 .end = {}}),
      gate_(setup.diagnostic_off ? Gate::DiagnosticOff : Gate::Starting),
      time_suspended_(std::move(setup.time_suspended)),
      suspended_(time_suspended_()) {
    attaches_.attach_to(pops_);
    if (gate_ != Gate::DiagnosticOff) return;
    reason_ = AdmissionBlockReason::diagnostic_off();
    fmt::print(
        stderr,
        "[register] DIAGNOSTIC MODE: {} — no registration is sent to any POP and every session is refused\n",
        reason_->detail);
}

bool RelayLink::take_frame(const ReceivedFrame& received, Instant now) {
    const ByteView payload = received.frame.payload;
    const auto sender = [&] { return registrations_.find_pop_by_address(pops_, received.source); };
    Outcome<std::string> taken;
    if (protocol::has_tag(payload, "ZQRELAY-REGSTATUS-v1")) {
        taken = registrations_.on_status(received, pops_, gate_ == Gate::V4, now);
    } else if (protocol::has_tag(payload, "ZQRELAY-OBSERVEDADDR-ECHO-v1")) {
        const PopEntry* pop = sender();
        if (presence_.holds_back(received, pop, now)) return true;
        taken = presence_.on_echo(received, pop, now);
        if (taken && gate_ == Gate::V4) presence_.send_keepalives(pops_, now);
        news_ |= taken.has_value();
    } else if (protocol::has_tag(payload, "ZQ-PUNCH1")) {
        taken = on_punch(received, sender());
    } else {
        return false;
    }
    if (!taken && stranger_log_.allows_line(now)) fmt::print("{}\n", taken.error());
    return true;
}

Outcome<std::string> RelayLink::on_punch(const ReceivedFrame& received, const PopEntry* pop) {
    const std::string from = received.source.text();
    if (!pop)
        return fail(fmt::format("[daemon] ZQ-PUNCH1 from {} rejected: source is not a configured POP", from));
    const auto client = check_punch_frame(received.frame, voice_.connection_id(), *pop, base::unix_time_us());
    if (!client) {
        return fail(fmt::format("[daemon] ZQ-PUNCH1 from {} rejected region={}: {}", from, pop->name,
                                client.error()));
    }
    punches_.schedule_punch(*client);
    return {};
}

void RelayLink::tick(Instant now) {
    if (nearest_) follow_nearest(now);
    if (gate_ == Gate::DiagnosticOff) return;
    while (const auto echo = presence_.take_held(now)) take_frame(*echo, now);
    notice_move(now);
    notice_suspension(now);
    // If the account has just accepted this host again, register immediately.
    const bool refused = config_issue().has_value();
    if (std::exchange(refused_, refused) && !refused && gate_ == Gate::Blocked) next_round_ = now;
    if (auto prepared = preparation_.take()) register_anew(*std::move(prepared), now);
    if (now >= next_round_ && !preparation_.underway()) {
        next_round_ = now + kRoundEvery;
        preparation_.begin(all_pops_);  // all relays, because the nearest one may change in the meantime
    }
    if (gate_ != Gate::V4) return;
    registrations_.repeat_where_due(pops_, *material_, now);
    if (now < next_keepalive_) return;
    send_keepalives(now);
    presence_.warn_of_dead(pops_, now);
}

void RelayLink::send_keepalives(Instant now) {
    next_keepalive_ = now + kKeepaliveEvery;
    presence_.send_keepalives(pops_, now);
}

void RelayLink::follow_nearest(Instant now) {
    auto outcome = nearest_->poll_reprobe(now);
    if (!outcome) return;
    if (!*outcome) {
        fmt::print(stderr, "[register][nearest] re-selection failed (keeping current POP): {}\n",
                   base::debug(outcome->error()));
        return;
    }
    if (!(*outcome)->switched) return;
    selected_ = **std::move(outcome);
    fmt::print(stderr, "[register][nearest] switch → {} reason={} rtt_ms={}\n", selected_->name,
               selected_->reason, selected_->rtt_text());
    pops_ = filter_pops_by_region(all_pops_, selected_->name);
    attaches_.attach_to(pops_);
    next_round_ = now;
    news_ = true;
}

/// Registers again if this computer's address has changed. Relays would otherwise send controllers to the old
/// address, and keep TCP connections that no longer work.
void RelayLink::notice_move(Instant now) {
    if (now < next_look_ || pops_.empty()) return;
    next_look_ = now + kLookEvery;
    const auto ip = outbound_ip(pops_.front().relay_addr);
    if (!ip || ip == own_ip_) return;
    const bool first = !std::exchange(own_ip_, ip);
    if (first || gate_ != Gate::V4) return;
    fmt::print(stderr, "[register] this computer's address is now {}: registering again\n", ip->text());
    registrations_.register_again(pops_, *material_, now);
    attaches_.attach_to(pops_);
}

/// Registers again after the computer was suspended. By then, relays have forgotten the host, and the
/// account's documents may have expired.
void RelayLink::notice_suspension(Instant now) {
    const Duration before = std::exchange(suspended_, time_suspended_());
    if (suspended_ - before < kLongSuspension) return;
    fmt::print(stderr, "[register] this computer was suspended for {}s: registering again\n",
               (suspended_ - before) / 1s);
    next_round_ = now;
    attaches_.attach_to(pops_);
}

void RelayLink::register_anew(RoundPreparation::Prepared prepared, Instant now) {
    if (!prepared.material) return go_on_without_account(std::move(prepared.material).error(), now);
    const bool first = gate_ != Gate::V4;
    news_ |= first;
    unblock();
    material_ = std::make_shared<const HeldMaterial>(*std::move(prepared.material));
    if (!material_->is_fresh(base::unix_time_ms())) {
        for (const PopEntry& pop : pops_) materials_->count_stale(pop.name);
        fmt::print(
            stderr,
            "[register] fetched admission material has < 15 s of snapshot life left (or no readable expiry); "
            "it is not pushed or named\n");
    }
    materials_->set(material_);
    registered_at_ = now;
    registrations_.register_with(pops_, *material_, std::move(prepared.addresses), now);
    if (first) send_keepalives(now);
}

/// Handles a failure to get new documents from the account service. The current ones remain valid until they
/// expire, unless the service has refused this host.
void RelayLink::go_on_without_account(AdmissionBlockReason reason, Instant now) {
    const bool papers_hold = gate_ == Gate::V4 && material_->expires_at_ms > base::unix_time_ms();
    if (!reason.unanswered || !papers_hold) return block(std::move(reason), now);
    next_round_ = now + kUnansweredBackoff.after(++failures_);
    if (now - registered_at_ < kRoundEvery) return;
    registered_at_ = now;
    registrations_.register_again(pops_, *material_, now);
}

void RelayLink::block(AdmissionBlockReason reason, Instant now) {
    news_ = true;
    if (gate_ != Gate::Blocked || reason_->unanswered != reason.unanswered) failures_ = 0;
    gate_ = Gate::Blocked;
    attaches_.set_registered(false);
    materials_->set(nullptr);
    const base::Backoff& backoff = reason.unanswered ? kUnansweredBackoff : kRefusedBackoff;
    const Duration wait = backoff.after(++failures_);
    next_round_ = now + wait;
    if (log_.allows("blocked", reason.code, kSameReason, now)) {
        fmt::print(
            stderr,
            "[register] BLOCKED: no v4 admission artifacts ({}: {}); NO registration sent to any POP (no "
            "v2/v3 "
            "fallback), controllers cannot reach this host through a POP. Attempt {}, next in {}s (backoff "
            "{}s..{}s; this reason is logged again at most every {}s)\n",
            reason.code, reason.detail, failures_, wait / 1s, backoff.first / 1s, backoff.most / 1s,
            kSameReason / 1s);
    }
    reason_ = std::move(reason);
}

void RelayLink::unblock() {
    if (gate_ == Gate::Blocked) {
        fmt::print(
            stderr,
            "[register] v4 admission artifacts available again after {} failed attempt(s) (last reason: {}); "
            "registering\n",
            failures_, reason_->code);
    }
    gate_ = Gate::V4;
    attaches_.set_registered(true);
    reason_.reset();
    failures_ = 0;
    log_.forget("blocked");
}

std::vector<HostStatus::Pop> RelayLink::pop_status(Instant now) const {
    std::vector<HostStatus::Pop> status;
    status.reserve(pops_.size());
    for (const PopEntry& pop : pops_) {
        status.push_back({pop.name, presence_.relay_live(pop.name, now), presence_.last_echo_at_ms(pop.name),
                          materials_->stale_fetches(pop.name)});
    }
    return status;
}

HostStatus::Registration RelayLink::registration_status() const {
    HostStatus::Registration status;
    if (nearest_) status.mode = "nearest_only";
    if (selected_) {
        status.selected_pop = selected_->name;
        status.reason = std::string(selected_->reason);
    }
    switch (gate_) {
        case Gate::Starting: status.state = "starting"; break;
        case Gate::V4: status.state = "v4"; break;
        case Gate::Blocked: status.state = "blocked"; break;
        case Gate::DiagnosticOff: status.state = "diagnostic_off"; break;
    }
    if (reason_) {
        status.state_reason = reason_->code;
        status.state_detail = reason_->detail;
    }
    status.diagnostic_off = gate_ == Gate::DiagnosticOff;
    return status;
}

}  // namespace quillomar::host

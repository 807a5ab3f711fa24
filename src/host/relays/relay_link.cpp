#include "host/relays/relay_link.h"

#include <fmt/format.h>

#include "host/trust/trust_state.h"

namespace quillomar::host {
namespace {

constexpr Duration kRegistrationInterval = 20s;
constexpr Duration kKeepaliveInterval = 15s;
constexpr Duration kAddressCheckInterval = 1s;
constexpr Duration kReasonLogInterval = 600s;
constexpr Duration kLongSuspension = 10s;
constexpr base::Backoff kRefusedBackoff{10s, 300s};

}  // namespace

RelayLink::RelayLink(Setup setup, const HostSocket& listener)
    : all_pops_(std::move(setup.pops)),
      pops_(setup.selected ? filter_pops_by_region(all_pops_, setup.selected->name) : all_pops_),
      nearest_(std::move(setup.nearest)),
      selected_(std::move(setup.selected)),
      sender_(setup.host, setup.session.connection_id, listener.sender(), setup.clock),
      registrations_(sender_, *materials_),
      presence_(sender_, listener.local_addr().port),
      hole_puncher_(listener.udp_socket(), setup.session.connection_id),
      preparation_(std::move(setup.fetch_material)),
      attaches_({.host = setup.host,
                 .materials = materials_,
                 .session = std::move(setup.session),
                 .clock = setup.clock,
                 .end = {}}),
      state_(setup.diagnostic_off ? RegistrationState::DiagnosticOff : RegistrationState::Starting),
      time_suspended_(std::move(setup.time_suspended)),
      suspended_(time_suspended_()) {
    attaches_.attach_to(pops_);
    if (state_ != RegistrationState::DiagnosticOff) return;
    reason_ = AdmissionBlockReason::diagnostic_off();
    fmt::print(
        stderr,
        "[register] DIAGNOSTIC MODE: {} — no registration is sent to any POP and every session is refused\n",
        reason_->detail);
}

bool RelayLink::handle_relay_frame(const ReceivedFrame& received, Instant now) {
    const ByteView payload = received.frame.payload;
    const auto sender = [&] { return registrations_.find_pop_by_address(pops_, received.source); };
    Outcome<std::string> taken;
    if (protocol::has_tag(payload, "ZQRELAY-REGSTATUS-v1")) {
        taken = registrations_.on_status(received, pops_, state_ == RegistrationState::Active, now);
    } else if (protocol::has_tag(payload, "ZQRELAY-OBSERVEDADDR-ECHO-v1")) {
        const PopEntry* pop = sender();
        if (presence_.defer_echo(received, pop, now)) return true;
        taken = presence_.on_echo(received, pop, now);
        if (taken && state_ == RegistrationState::Active) presence_.send_keepalives(pops_, now);
        changed_ |= taken.has_value();
    } else if (protocol::has_tag(payload, "ZQ-PUNCH1")) {
        taken = on_punch(received, sender());
    } else {
        return false;
    }
    if (!taken && unauthenticated_log_.allows_line(now)) fmt::print("{}\n", taken.error());
    return true;
}

Outcome<std::string> RelayLink::on_punch(const ReceivedFrame& received, const PopEntry* pop) {
    const std::string from = received.source.text();
    if (!pop)
        return fail(fmt::format("[daemon] ZQ-PUNCH1 from {} rejected: source is not a configured POP", from));
    const auto client =
        check_punch_frame(received.frame, sender_.connection_id(), *pop, base::unix_time_us());
    if (!client) {
        return fail(fmt::format("[daemon] ZQ-PUNCH1 from {} rejected region={}: {}", from, pop->name,
                                client.error()));
    }
    hole_puncher_.schedule_punch(*client);
    return {};
}

void RelayLink::tick(Instant now) {
    if (nearest_) follow_nearest(now);
    if (state_ == RegistrationState::DiagnosticOff) return;
    while (const auto echo = presence_.take_deferred_echo(now)) handle_relay_frame(*echo, now);
    detect_address_change(now);
    detect_suspend(now);
    // If the account has just accepted this host again, register immediately.
    const bool refused = config_issue().has_value();
    if (std::exchange(refused_, refused) && !refused && state_ == RegistrationState::Blocked)
        next_round_ = now;
    if (auto prepared = preparation_.take()) start_registration_round(*std::move(prepared), now);
    if (now >= next_round_ && !preparation_.underway()) {
        next_round_ = now + kRegistrationInterval;
        preparation_.begin(all_pops_);  // all relays, because the nearest one may change in the meantime
    }
    if (state_ != RegistrationState::Active) return;
    registrations_.repeat_due_registrations(pops_, *material_, now);
    if (now < next_keepalive_) return;
    send_keepalives(now);
    presence_.log_dead_relays(pops_, now);
}

void RelayLink::send_keepalives(Instant now) {
    next_keepalive_ = now + kKeepaliveInterval;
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
    changed_ = true;
}

/// Registers again if this computer's address has changed. Relays would otherwise send controllers to the old
/// address, and keep TCP connections that no longer work.
void RelayLink::detect_address_change(Instant now) {
    if (now < next_address_check_ || pops_.empty()) return;
    next_address_check_ = now + kAddressCheckInterval;
    const auto ip = base::outbound_ip(pops_.front().relay_addr);
    if (!ip || ip == own_ip_) return;
    const bool first = !std::exchange(own_ip_, ip);
    if (first || state_ != RegistrationState::Active) return;
    fmt::print(stderr, "[register] this computer's address is now {}: registering again\n", ip->text());
    registrations_.register_again(pops_, *material_, now);
    attaches_.attach_to(pops_);
}

/// Registers again after the computer was suspended. By then, relays have forgotten the host, and the
/// account's documents may have expired.
void RelayLink::detect_suspend(Instant now) {
    const Duration before = std::exchange(suspended_, time_suspended_());
    if (suspended_ - before < kLongSuspension) return;
    fmt::print(stderr, "[register] this computer was suspended for {}s: registering again\n",
               (suspended_ - before) / 1s);
    next_round_ = now;
    attaches_.attach_to(pops_);
}

void RelayLink::start_registration_round(RegistrationPreparation::Prepared prepared, Instant now) {
    if (!prepared.material) return handle_fetch_failure(std::move(prepared.material).error(), now);
    const bool first = state_ != RegistrationState::Active;
    changed_ |= first;
    unblock();
    material_ = std::make_shared<const AdmissionDocuments>(*std::move(prepared.material));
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
void RelayLink::handle_fetch_failure(AdmissionBlockReason reason, Instant now) {
    const bool material_valid =
        state_ == RegistrationState::Active && material_->expires_at_ms > base::unix_time_ms();
    if (!reason.unanswered || !material_valid) return block(std::move(reason), now);
    next_round_ = now + kUnansweredBackoff.after(++failures_);
    if (now - registered_at_ < kRegistrationInterval) return;
    registered_at_ = now;
    registrations_.register_again(pops_, *material_, now);
}

void RelayLink::block(AdmissionBlockReason reason, Instant now) {
    changed_ = true;
    if (state_ != RegistrationState::Blocked || reason_->unanswered != reason.unanswered) failures_ = 0;
    state_ = RegistrationState::Blocked;
    attaches_.set_registered(false);
    materials_->set(nullptr);
    const base::Backoff& backoff = reason.unanswered ? kUnansweredBackoff : kRefusedBackoff;
    const Duration wait = backoff.after(++failures_);
    next_round_ = now + wait;
    if (log_.allows("blocked", reason.code, kReasonLogInterval, now)) {
        fmt::print(
            stderr,
            "[register] BLOCKED: no v4 admission artifacts ({}: {}); NO registration sent to any POP (no "
            "v2/v3 "
            "fallback), controllers cannot reach this host through a POP. Attempt {}, next in {}s (backoff "
            "{}s..{}s; this reason is logged again at most every {}s)\n",
            reason.code, reason.detail, failures_, wait / 1s, backoff.first / 1s, backoff.max / 1s,
            kReasonLogInterval / 1s);
    }
    reason_ = std::move(reason);
}

void RelayLink::unblock() {
    if (state_ == RegistrationState::Blocked) {
        fmt::print(
            stderr,
            "[register] v4 admission artifacts available again after {} failed attempt(s) (last reason: {}); "
            "registering\n",
            failures_, reason_->code);
    }
    state_ = RegistrationState::Active;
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
    switch (state_) {
        case RegistrationState::Starting: status.state = "starting"; break;
        case RegistrationState::Active: status.state = "v4"; break;
        case RegistrationState::Blocked: status.state = "blocked"; break;
        case RegistrationState::DiagnosticOff: status.state = "diagnostic_off"; break;
    }
    if (reason_) {
        status.state_reason = reason_->code;
        status.state_detail = reason_->detail;
    }
    status.diagnostic_off = state_ == RegistrationState::DiagnosticOff;
    return status;
}

}  // namespace quillomar::host

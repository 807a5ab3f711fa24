#include "host/relays/attach_worker.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>

#include "base/rate_limits.h"
#include "host/relays/attach_reader.h"
#include "host/relays/attach_setup.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::host {
namespace {

using Snapshot = AttachDeadline::Snapshot;
using Phase = Snapshot::Phase;

constexpr Duration kCheckInterval = 250ms;
constexpr Duration kDelayAfterShortLife = 500ms;
constexpr Duration kDelayAfterLongLife = 250ms;
/// Relays reject hosts that aren't registered. After a restart of the relay, that lasts for a moment. If the
/// host's clock is wrong, it can last for days.
constexpr std::uint32_t kQuickRetries = 4;
constexpr base::Backoff kDelayAfterRejections{kDelayAfterShortLife, 20s};
constexpr Duration kLongLife = 3s;
constexpr Duration kSpareRetryDelay = 10s;
constexpr Duration kMinPairingInterval = 2s;
constexpr Duration kReplacedIdle = 5s;
constexpr std::size_t kMaxReplaced = 3;

/// Returns true if a controller uses the connection or is connecting.
bool is_busy(const Snapshot& attach) {
    const bool on_its_way = attach.phase == Phase::Pending || attach.phase == Phase::Claimed;
    return attach.in_use || (on_its_way && attach.paired_at);
}

}  // namespace

std::string_view AttachWorker::name_of(Reason reason) {
    switch (reason) {
        case Reason::NoAttach: return "NoAttach";
        case Reason::SessionOnCurrent: return "SessionOnCurrent";
        case Reason::FreshMaterial: return "FreshMaterial";
        case Reason::PairedOnCurrent: return "PairedOnCurrent";
    }
    std::unreachable();
}

AttachWorker::AttachWorker(PopEntry pop, AttachContext context,
                           std::shared_ptr<const std::atomic<bool>> registered)
    : pop_(std::move(pop)),
      context_(std::move(context)),
      registered_(std::move(registered)),
      name_(fmt::format("region={} cid={}", pop_.name, protocol::cid_text(context_.connection_id()))) {}

void AttachWorker::run(const std::stop_token& stop) {
    while (!stop.stop_requested()) {
        const Instant now = base::monotonic_now();
        remove_ended(now);
        const auto reason = reason_to_open(now);
        const bool spare_needed = reason && *reason != Reason::NoAttach;
        close_unneeded(spare_needed, now);
        const bool full = spare_needed && replaced_.size() >= kMaxReplaced;
        if (full && !std::exchange(full_logged_, true)) {
            fmt::print(
                stderr,
                "[daemon][tcp] {}: {} replaced attaches still running (cap {}); the next attach waits until "
                "one has ended\n",
                name_, replaced_.size(), kMaxReplaced);
        }
        if (reason && !full) {
            open(*reason, stop);
            continue;
        }
        full_logged_ = full;
        base::sleep_until(now + kCheckInterval, stop);
    }
    if (!context_.end.stop_requested())
        fmt::print(stderr,
                   "[daemon][tcp] attach worker region={} stopped (host re-targeted to another POP)\n",
                   pop_.name);
    if (current_) current_->serving.detach();
    for (Attach& attach : replaced_) attach.serving.detach();
}

void AttachWorker::remove_ended(Instant now) {
    std::erase_if(replaced_, [&](Attach& attach) {
        if (!attach.serving.finished()) return false;
        // Not an error: relays close a waiting connection when a newer one replaces it.
        const Snapshot state = attach.deadline->snapshot();
        const bool was_waiting = !state.had_session && !state.paired_at;
        if (const auto outcome = attach.outcome->get(); !outcome && !was_waiting) {
            fmt::print(stderr, "[daemon][tcp] replaced attach ended {} after {}ms: {}\n", name_,
                       (now - attach.opened) / 1ms, outcome.error());
        }
        return true;
    });
    if (!current_ || !current_->serving.finished()) return;
    const Duration lived = now - current_->opened;
    const auto outcome = current_->outcome->get();
    // If a controller has used the connection, the relay had accepted it.
    const bool rejected = lived < kLongLife && !outcome && !current_->deadline->snapshot().paired_at;
    rejections_ = rejected ? rejections_ + 1 : 0;
    paused_until_ = now;
    if (rejections_ > kQuickRetries)
        paused_until_ += kDelayAfterRejections.after(rejections_ - kQuickRetries + 1);
    if (lived >= kLongLife) {
        context_.materials->on_connection_accepted(pop_.name);
    } else if (!outcome) {
        context_.materials->on_connection_rejected(pop_.name, now);
    }
    if (outcome) {
        fmt::print(stderr, "[daemon][tcp] relay stream ended {}; reconnecting\n", name_);
    } else if (failures_.allows("ended", outcome.error(), base::DuplicateLogFilter::kFailureInterval, now)) {
        fmt::print(stderr, "[daemon][tcp] attach ended {} after {}ms: {}; retrying\n", name_, lived / 1ms,
                   outcome.error());
    }
    next_reconnect_ = now + (lived >= kLongLife ? kDelayAfterLongLife : kDelayAfterShortLife);
    current_.reset();
}

std::optional<AttachWorker::Reason> AttachWorker::reason_to_open(Instant now) {
    if (!*registered_) {
        if (!current_ && !std::exchange(waiting_logged_, true)) {
            fmt::print(
                stderr,
                "[daemon][tcp] attach worker region={} waiting: no v4 registration (blocked or diagnostic "
                "mode)\n",
                pop_.name);
        }
        return std::nullopt;
    }
    waiting_logged_ = false;
    const auto has_new_material = [&] {
        return pop_.can("registration_v5") &&
               context_.materials->material_to_push(pop_.name, now, base::unix_time_ms());
    };
    if (!current_) {
        // The relay requests the material as soon as it has accepted the registration.
        const bool due = now >= next_reconnect_ && (now >= paused_until_ || has_new_material());
        return due ? std::optional(Reason::NoAttach) : std::nullopt;
    }
    if (now < next_spare_) return std::nullopt;
    const Snapshot attach = current_->deadline->snapshot();
    if (attach.in_use) return Reason::SessionOnCurrent;
    if (is_busy(attach)) {
        const bool again = last_paired_ && now - *last_paired_ < kMinPairingInterval;
        return again ? std::nullopt : std::optional(Reason::PairedOnCurrent);
    }
    return has_new_material() ? std::optional(Reason::FreshMaterial) : std::nullopt;
}

/// Closes replaced connections that are no longer needed. If there are too many for a new one, also closes an
/// idle one, or otherwise the one whose controller has been connecting for the longest time.
void AttachWorker::close_unneeded(bool slot_needed, Instant now) {
    std::vector<const Attach*> leaving;
    std::map<std::pair<bool, Instant>, const Attach*> dispensable;  // the first one is closed first
    bool slot_free_soon = false;
    for (const Attach& attach : replaced_) {
        const Snapshot state = attach.deadline->snapshot();
        slot_free_soon |= state.phase == Phase::Failed;
        if (state.phase == Phase::Failed || state.phase == Phase::Authenticated) continue;
        const bool busy = is_busy(state);
        if (!busy && now - attach.replaced_at >= kReplacedIdle) {
            leaving.push_back(&attach);
        } else if (state.phase == Phase::Pending) {
            dispensable.emplace(std::pair(busy, state.paired_at.value_or(attach.opened)), &attach);
        }
    }
    const bool crowded =
        slot_needed && replaced_.size() >= kMaxReplaced && !slot_free_soon && leaving.empty();
    if (crowded && !dispensable.empty()) leaving.push_back(dispensable.begin()->second);
    for (const Attach* attach : leaving) cancel(*attach, now);
}

void AttachWorker::cancel(const Attach& attach, Instant now) const {
    const bool cancelled = attach.deadline->cancel();
    if (cancelled) attach.stream->socket().shut_down();
    fmt::print(
        stderr, "[daemon][tcp] {}: {} a replaced attach held {}ms (engaged={}; draining={} cap={})\n", name_,
        cancelled ? "cancelled"
                  : "did not cancel (meanwhile its session authenticated or its candidate got HostAuth)",
        (now - attach.opened) / 1ms, is_busy(attach.deadline->snapshot()), replaced_.size(), kMaxReplaced);
}

void AttachWorker::open(Reason reason, const std::stop_token& stop) {
    auto stream = open_attach(pop_, context_, stop);
    auto attach = stream ? serve(*std::move(stream)) : fail(std::move(stream).error());
    const Instant now = base::monotonic_now();
    if (!attach) {
        if (stop.stop_requested()) return;
        if (failures_.allows("failed", attach.error(), base::DuplicateLogFilter::kFailureInterval, now)) {
            fmt::print(stderr, "[daemon][tcp] attach ({}) failed {}: {}; retrying\n", name_of(reason), name_,
                       attach.error());
        }
        (reason == Reason::NoAttach ? next_reconnect_ : next_spare_) =
            now + (reason == Reason::NoAttach ? kDelayAfterShortLife : kSpareRetryDelay);
        return;
    }
    if (reason == Reason::PairedOnCurrent) last_paired_ = now;
    const bool routine =
        reason == Reason::FreshMaterial && context_.materials->is_next_push_routine(pop_.name, now);
    if (reason != Reason::NoAttach && !routine)
        fmt::print("[daemon][tcp] {}: new attach opened ahead of the current one ({})\n", name_,
                   name_of(reason));
    if (current_) {
        current_->replaced_at = now;
        replaced_.push_back(*std::move(current_));
    }
    current_ = *std::move(attach);
}

std::expected<AttachWorker::Attach, std::string> AttachWorker::serve(
    std::shared_ptr<AttachStream> stream) const {
    const Instant now = base::monotonic_now();
    Attach attach{.opened = now,
                  .stream = stream,
                  .deadline = std::make_shared<AttachDeadline>(now),
                  .outcome = std::make_shared<base::Guarded<Outcome<std::string>>>(),
                  .serving = {}};
    auto reader = std::make_unique<AttachReader>(pop_, context_, std::move(stream), attach.deadline);
    auto thread = base::Thread::start(
        "quillomar-host-tcp-serve-" + pop_.name,
        [reader = std::move(reader), outcome = attach.outcome, open = context_.open]() mutable {
            open->change([](std::size_t& count) { ++count; });
            outcome->set(reader->run());
            reader.reset();
            open->change([](std::size_t& count) { --count; });
        });
    if (!thread) return fail("serve thread spawn failed: " + thread.error().message());
    attach.serving = *std::move(thread);
    return attach;
}

AttachWorkers::AttachWorkers(AttachContext context) : context_(std::move(context)) {
    context_.end = end_.get_token();
}

void AttachWorkers::attach_to(const std::vector<PopEntry>& pops) {
    workers_.clear();
    for (const PopEntry& pop : pops) {
        if (!pop.relay_tcp_addr || !pop.can("tcp_relay")) continue;
        auto worker =
            base::Thread::start("quillomar-host-tcp-attach-" + pop.name,
                                [worker = std::make_unique<AttachWorker>(pop, context_, registered_)](
                                    const std::stop_token& stop) { worker->run(stop); });
        if (worker) workers_.push_back(*std::move(worker));
    }
}

void AttachWorkers::end(Instant deadline) {
    end_.request_stop();
    for (base::Thread& worker : workers_) worker.request_stop();
    context_.open->wait_until(deadline, [](std::size_t open) { return open == 0; });
}

}  // namespace quillomar::host

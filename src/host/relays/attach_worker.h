#pragma once

#include <atomic>

#include "base/duplicate_log_filter.h"
#include "base/thread.h"
#include "host/relays/attach_context.h"
#include "host/relays/attach_stream.h"
#include "host/relays/pop_entry.h"

namespace quillomar::host {

/// Keeps a TCP connection open at one relay, for the next controller that can't connect over UDP. When a
/// controller uses it, the worker opens another one in advance. The old connection stays open until its
/// session ends.
class AttachWorker {
 public:
    /// `registered` is true while the host is registered with relays.
    AttachWorker(PopEntry pop, AttachContext context, std::shared_ptr<const std::atomic<bool>> registered);

    /// Blocks until `stop`, which means that the host leaves this relay. Connections that are still in use
    /// then stay open.
    void run(const std::stop_token& stop);

 private:
    enum class Reason { NoAttach, SessionOnCurrent, FreshMaterial, PairedOnCurrent };
    static std::string_view name_of(Reason reason);

    struct Attach {
        Instant opened;
        std::shared_ptr<AttachStream> stream;
        std::shared_ptr<AttachDeadline> deadline;
        std::shared_ptr<base::Guarded<Outcome<std::string>>> outcome;
        base::Thread serving;
        Instant replaced_at = {};
    };

    void remove_ended(Instant now);
    std::optional<Reason> reason_to_open(Instant now);
    void close_unneeded(bool slot_needed, Instant now);
    void cancel(const Attach& attach, Instant now) const;
    void open(Reason reason, const std::stop_token& stop);
    std::expected<Attach, std::string> serve(std::shared_ptr<AttachStream> stream) const;

    const PopEntry pop_;
    const AttachContext context_;
    const std::shared_ptr<const std::atomic<bool>> registered_;
    const std::string name_;  ///< for log lines

    std::optional<Attach> current_;
    std::vector<Attach> replaced_;
    Instant next_reconnect_, next_spare_;
    std::uint32_t rejections_ = 0;  ///< consecutive connections that the relay has closed immediately
    Instant paused_until_;          ///< after many rejections
    std::optional<Instant> last_paired_;
    bool waiting_logged_ = false;
    bool full_logged_ = false;
    /// limits log lines, because an unreachable relay is tried twice per second
    base::DuplicateLogFilter failures_;
};

/// The workers for all relays that the host is registered with.
class AttachWorkers {
 public:
    explicit AttachWorkers(AttachContext context);

    /// Connects to these relays only. Stops the workers of all others.
    void attach_to(const std::vector<PopEntry>& pops);
    void set_registered(bool registered) { *registered_ = registered; }

    /// Ends all sessions. Blocks until they have ended or the deadline has passed.
    void end(Instant deadline);

 private:
    std::stop_source end_;
    AttachContext context_;
    const std::shared_ptr<std::atomic<bool>> registered_ = std::make_shared<std::atomic<bool>>(false);
    std::vector<base::Thread> workers_;
};

}  // namespace quillomar::host

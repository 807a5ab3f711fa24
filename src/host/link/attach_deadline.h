#pragma once

#include <memory>
#include <optional>

#include "base/guarded.h"
#include "base/io_error.h"
#include "base/result.h"
#include "host/link/host_socket.h"

namespace quillomar::host {

/// How long a TCP connection to a relay may go on: for ever while a session is on it, 90 seconds while
/// nothing comes, and as long from a controller's first words until it is let in. Whoever serves the
/// connection shares it; the first failure is what all of them hear.
class AttachDeadline {
 public:
    explicit AttachDeadline(Instant now) : state_(State{{}, now}) {}

    /// For who reads or writes the connection.
    Outcome<base::IoError> check(Instant now);
    /// For a session that is about to answer its controller. From then on nobody cancels the connection.
    Outcome<base::IoError> claim(Instant now);
    /// For a session whose controller is let in.
    Outcome<base::IoError> commit(Instant now);

    /// A controller has come.
    void pair(Instant now);
    void touch(Instant now);
    void session_began();
    void session_ended(Instant now);
    /// The writer has sent what only an accepted controller gets.
    void engage();
    /// False while sessions run.
    bool disengage();
    void writer_failed();

    /// Ends a connection that no controller has a claim to; false when one has.
    bool cancel();

    struct Snapshot {
        enum class Phase { Pending, Claimed, Authenticated, Failed };
        Phase phase = Phase::Pending;
        std::optional<Instant> paired_at = {};
        bool engaged = false;      ///< a session is on it
        bool had_session = false;  ///< now or before
    };
    Snapshot snapshot() const;

 private:
    using Phase = Snapshot::Phase;
    struct State : Snapshot {
        Instant last_activity;
        std::uint32_t sessions = 0;
        std::optional<base::IoError> failure = {};
        bool writer_failed = false;

        Outcome<base::IoError> check(Instant now);
        Outcome<base::IoError> latch(base::IoError error);
    };
    base::Guarded<State> state_;
};

/// A session on such a connection, from its start to its end.
class AttachedSession {
 public:
    /// `ended` is woken at the end.
    AttachedSession(std::shared_ptr<AttachDeadline> attach, std::shared_ptr<RouterInbox> inbox,
                    std::shared_ptr<const base::Waker> ended)
        : attach_(std::move(attach)), inbox_(std::move(inbox)), ended_(std::move(ended)) {
        attach_->session_began();
    }
    AttachedSession(const AttachedSession&) = delete;
    AttachedSession& operator=(const AttachedSession&) = delete;
    /// Whatever is left in the inbox is for the next session.
    ~AttachedSession() {
        attach_->session_ended(base::monotonic_now());
        inbox_->close();
        ended_->wake();
    }

    AttachDeadline& deadline() const { return *attach_; }

 private:
    std::shared_ptr<AttachDeadline> attach_;
    std::shared_ptr<RouterInbox> inbox_;
    std::shared_ptr<const base::Waker> ended_;
};

}  // namespace quillomar::host

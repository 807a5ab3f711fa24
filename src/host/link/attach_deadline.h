#pragma once

#include <memory>
#include <optional>

#include "base/guarded.h"
#include "base/io_error.h"
#include "base/result.h"
#include "host/link/host_socket.h"

namespace quillomar::host {

/// Decides when a TCP connection to a relay has timed out. There is no limit while a session uses the
/// connection. Otherwise it times out after 90 seconds without data, or if a controller isn't admitted within
/// 90 seconds of its first message. Thread-safe; shared by all threads that serve the connection. After the
/// first failure, all of them get the same error.
class AttachDeadline {
 public:
    explicit AttachDeadline(Instant now) : state_(State{{}, now}) {}

    /// Returns an error if the connection has timed out or failed. For threads that read from or write to it.
    Outcome<base::IoError> check(Instant now);
    /// Call this when a session is about to answer its controller. cancel() then has no effect until the
    /// session ends.
    Outcome<base::IoError> claim(Instant now);
    /// Call this when a session's controller has been admitted.
    Outcome<base::IoError> commit(Instant now);

    /// Call this when a controller has sent its first message.
    void controller_arrived(Instant now);
    void record_activity(Instant now);
    void session_started();
    void session_ended(Instant now);
    /// Call this when the host's part of a handshake is sent, which only accepted controllers get.
    void mark_in_use();
    /// Call this when there is nothing to send. Returns false while sessions are running.
    bool release_if_idle();
    void writer_failed();

    /// Makes the connection fail, unless a controller has claimed it. Returns false in that case.
    bool cancel();

    struct Snapshot {
        enum class Phase { Pending, Claimed, Authenticated, Failed };
        Phase phase = Phase::Pending;
        std::optional<Instant> paired_at = {};
        bool in_use = false;       ///< a session uses the connection
        bool had_session = false;  ///< a session uses or has used the connection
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

/// A session on a relay's TCP connection. Exists for as long as the session.
class AttachedSession {
 public:
    /// `ended` is woken when the session has ended.
    AttachedSession(std::shared_ptr<AttachDeadline> attach, std::shared_ptr<RouterInbox> inbox,
                    std::shared_ptr<const base::Waker> ended)
        : attach_(std::move(attach)), inbox_(std::move(inbox)), ended_(std::move(ended)) {
        attach_->session_started();
    }
    AttachedSession(const AttachedSession&) = delete;
    AttachedSession& operator=(const AttachedSession&) = delete;
    /// Closes the inbox. The frames that are left in it belong to the next session.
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

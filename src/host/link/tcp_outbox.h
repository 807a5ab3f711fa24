#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <variant>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/result.h"

namespace quillomar::host {

/// Queue of encoded frames for the writer of a relay's TCP connection. All sessions on that connection add
/// frames through their senders. If the queue overflows, the connection is closed. Thread-safe.
class TcpOutbox {
 public:
    static constexpr std::uint64_t kCap = 16 * 1024 * 1024;

    explicit TcpOutbox(std::uint64_t cap = kCap) : cap_(cap) {}

    /// Result of next(): a frame, or the reason why there is none.
    struct Idle {};       ///< no frame arrived until the deadline
    struct Abandoned {};  ///< stopped, or empty and without senders
    struct Failed {
        std::string reason;
    };
    using Next = std::variant<Bytes, Idle, Abandoned, Failed>;
    Next next(Instant deadline);

    /// Stops the writer, because the connection is closed. Senders then fail with this reason.
    void stop(std::string reason);
    /// Call this when the writer has ended. Frames are no longer accepted.
    void close_and_clear();

    std::uint64_t queued_bytes() const;

 private:
    friend class TcpOutboxSender;
    Outcome<std::string> push(ByteView frame);
    void add_sender();
    void remove_sender();
    void drop_queue();

    const std::uint64_t cap_;
    mutable std::mutex outbox_lock_;
    std::condition_variable work_;
    std::deque<Bytes> queue_;
    std::uint64_t queued_bytes_ = 0;
    std::optional<std::string> failure_;
    std::uint64_t senders_ = 0;
    bool open_ = true;
};

/// Adds frames to an outbox. The writer runs for as long as there are senders.
class TcpOutboxSender {
 public:
    explicit TcpOutboxSender(std::shared_ptr<TcpOutbox> outbox) : outbox_(std::move(outbox)) {
        outbox_->add_sender();
    }
    TcpOutboxSender(const TcpOutboxSender& other) : TcpOutboxSender(other.outbox_) {}
    TcpOutboxSender(TcpOutboxSender&&) noexcept = default;
    TcpOutboxSender& operator=(TcpOutboxSender other) noexcept {
        outbox_.swap(other.outbox_);
        return *this;
    }
    ~TcpOutboxSender() {
        if (outbox_) outbox_->remove_sender();
    }

    /// Doesn't block. Errors are messages for the log.
    Outcome<std::string> push(ByteView frame) { return outbox_->push(frame); }
    std::uint64_t queued_bytes() const { return outbox_->queued_bytes(); }

 private:
    std::shared_ptr<TcpOutbox> outbox_;
};

}  // namespace quillomar::host

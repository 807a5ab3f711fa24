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

/// The encoded frames that wait for the writer of one relay stream. All sessions on that stream fill it
/// through their senders; when it overflows, the stream is lost.
class TcpOutbox {
 public:
    static constexpr std::uint64_t kCap = 16 * 1024 * 1024;

    explicit TcpOutbox(std::uint64_t cap = kCap) : cap_(cap) {}

    /// What the writer finds: a frame, or a reason to do something else.
    struct Idle {};       ///< nothing came until the deadline
    struct Abandoned {};  ///< empty, and no sender is left; or stopped
    struct Failed {
        std::string reason;
    };
    using Next = std::variant<Bytes, Idle, Abandoned, Failed>;
    Next next(Instant deadline);

    /// Ends the writer, whose connection is closed. Senders fail with this reason.
    void stop(std::string reason);
    /// The writer has ended: nothing goes in any more.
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

/// One producer of an outbox. The writer goes on for as long as there is one.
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

    /// Never waits. The error is a text for the log.
    Outcome<std::string> push(ByteView frame) { return outbox_->push(frame); }
    std::uint64_t queued_bytes() const { return outbox_->queued_bytes(); }

 private:
    std::shared_ptr<TcpOutbox> outbox_;
};

}  // namespace quillomar::host

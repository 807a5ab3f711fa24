#pragma once

#include <deque>
#include <optional>
#include <string>

#include "base/clock.h"
#include "protocol/files/file_progress.h"

namespace quillomar::protocol {

namespace file_flow_error {

struct Stalled {
    Duration since_progress;
    std::uint32_t timeouts;
    std::uint64_t acked_bytes;
    DEBUG_FIELDS(Stalled, since_progress, timeouts, acked_bytes)
};
/// Index and offset of the recorded block and of the expected one.
struct RecordedOutOfOrder {
    std::pair<std::uint64_t, std::uint64_t> recorded;
    std::pair<std::uint64_t, std::uint64_t> expected;
    DEBUG_FIELDS(RecordedOutOfOrder, recorded, expected)
};
struct WindowClosed {
    DEBUG_NAME(WindowClosed)
};

}  // namespace file_flow_error

using FileFlowError = std::variant<file_flow_error::Stalled, file_flow_error::RecordedOutOfOrder,
                                   file_flow_error::WindowClosed>;

std::string message(const FileFlowError& error);

/// The blocks of a transfer that have been sent but not acknowledged. Limits their number, and decides which
/// ones to send again and when the transfer has timed out. It can't time out while no block is in flight.
class FileSendWindow {
 public:
    struct Setup {
        std::uint64_t file_size = 0;
        std::uint64_t start_offset = 0;
        bool large_window = false;        ///< the receiver has requested flow control
        bool reliable_transport = false;  ///< nothing gets lost, so nothing is sent again
    };
    struct Statistics {
        std::uint64_t sent = 0;
        std::uint64_t resent = 0;
        std::uint64_t timeouts = 0;
        std::uint64_t fast_retransmits = 0;
        std::uint64_t duplicate_acks = 0;
        std::uint64_t ignored_acks = 0;
    };
    enum class AckResult { Advanced, Duplicate, Stale, BeyondSent, NoSuchBlock };

    explicit FileSendWindow(const Setup& setup);

    /// Checks the timers. Fails if the transfer has timed out.
    Outcome<FileFlowError> tick(Instant now);
    /// Returns the next block to send again, or nullptr. It takes precedence over new blocks, and remains
    /// valid until the window changes.
    const FileBlock* next_retransmission(Instant now);
    /// Returns true if a new block can be sent, with next_index() and next_offset().
    bool is_open() const;
    Outcome<FileFlowError> record_sent(FileBlock block, Instant now);
    AckResult on_ack(const FileBlockAck& ack, Instant now);

    std::uint64_t next_index() const { return first_index_ + in_flight_.size(); }
    std::uint64_t next_offset() const { return sent_bytes_; }
    bool all_sent() const { return sent_bytes_ >= file_size_; }
    bool all_acked() const { return all_sent() && in_flight_.empty(); }
    bool resends() const { return resends_; }
    std::size_t in_flight() const { return in_flight_.size(); }
    /// Returns the round trip time of the last acknowledged block, or std::nullopt if the block was sent
    /// twice.
    std::optional<Duration> newest_round_trip() const { return newest_round_trip_; }
    /// Returns the time after which an unacknowledged block is sent again.
    Duration retransmission_timeout() const { return timeout_; }
    const Statistics& statistics() const { return statistics_; }

 private:
    struct InFlight {
        FileBlock block;
        Instant sent;
        bool retransmitted = false;
    };

    void on_duplicate_ack();
    void measure(std::optional<Duration> round_trip);
    void retransmit_first();

    std::uint64_t file_size_;
    std::size_t window_;
    bool resends_;
    std::deque<InFlight> in_flight_;           ///< ordered by index
    std::deque<std::uint64_t> to_retransmit_;  ///< indexes without duplicates
    std::uint64_t first_index_ = 0;            ///< index of the oldest unacknowledged block
    std::uint64_t acked_bytes_;
    std::uint64_t sent_bytes_;
    std::optional<std::uint64_t> recovery_end_;  ///< bytes that had been sent when a loss was detected
    std::uint32_t duplicates_in_a_row_ = 0;
    std::uint32_t timeouts_in_a_row_ = 0;
    std::optional<Duration> round_trip_;  ///< smoothed
    std::optional<Duration> newest_round_trip_;
    Duration round_trip_variation_{0};
    Duration timeout_;
    Instant waiting_since_{};  ///< time since when the oldest block is unacknowledged
    Instant last_resent_;
    Statistics statistics_;
};

}  // namespace quillomar::protocol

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
/// The index and offset of the block, and those of the one whose turn it was.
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

/// The blocks of one transfer that are sent and not yet acknowledged: how many there may be, which ones to
/// send again and when to give up. As long as there are none, nobody is to blame that nothing moves.
class FileSendWindow {
 public:
    struct Setup {
        std::uint64_t file_size = 0;
        std::uint64_t start_offset = 0;
        bool large_window = false;        ///< the receiver asked for flow control
        bool reliable_transport = false;  ///< nothing gets lost on the way, so nothing is sent again
    };
    struct Statistics {
        std::uint64_t sent = 0;
        std::uint64_t resent = 0;
        std::uint64_t timeouts = 0;
        std::uint64_t fast_retransmits = 0;
        std::uint64_t duplicate_acks = 0;
        std::uint64_t ignored_acks = 0;
    };
    enum class AckFate { Advanced, Duplicate, Stale, BeyondSent, NoSuchBlock };

    explicit FileSendWindow(const Setup& setup);

    /// Looks at the timers; the transfer ends with the error.
    Outcome<FileFlowError> tick(Instant now);
    /// The next block to send again, before any new one. It stays valid until the next call that changes the
    /// window.
    const FileBlock* next_retransmission(Instant now);
    /// True while a new block may be sent: the one with next_index() at next_offset().
    bool is_open() const;
    Outcome<FileFlowError> record_sent(FileBlock block, Instant now);
    AckFate on_ack(const FileBlockAck& ack, Instant now);

    std::uint64_t next_index() const { return first_index_ + in_flight_.size(); }
    std::uint64_t next_offset() const { return sent_bytes_; }
    bool all_sent() const { return sent_bytes_ >= file_size_; }
    bool all_acked() const { return all_sent() && in_flight_.empty(); }
    bool resends() const { return resends_; }
    std::size_t in_flight() const { return in_flight_.size(); }
    /// How long the block that the last acknowledgement names took there and back; nothing when it was sent
    /// twice.
    std::optional<Duration> newest_round_trip() const { return newest_round_trip_; }
    /// How long a block may stay unacknowledged before it is sent again.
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
    std::deque<InFlight> in_flight_;           ///< in the order of their indexes
    std::deque<std::uint64_t> to_retransmit_;  ///< indexes, none twice
    std::uint64_t first_index_ = 0;            ///< of the oldest block that isn't acknowledged
    std::uint64_t acked_bytes_;
    std::uint64_t sent_bytes_;
    std::optional<std::uint64_t> recovery_end_;  ///< the bytes sent when a loss showed, until it is repaired
    std::uint32_t duplicates_in_a_row_ = 0;
    std::uint32_t timeouts_in_a_row_ = 0;
    std::optional<Duration> round_trip_;  ///< smoothed
    std::optional<Duration> newest_round_trip_;
    Duration round_trip_variation_{0};
    Duration timeout_;
    Instant waiting_since_{};  ///< for an acknowledgement of the oldest block
    Instant last_resent_;
    Statistics statistics_;
};

}  // namespace quillomar::protocol

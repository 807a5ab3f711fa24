#include "protocol/files/file_flow_window.h"

#include <fmt/format.h>

#include <algorithm>

namespace quillomar::protocol {

using namespace file_flow_error;

namespace {

constexpr std::size_t kLargeWindow = 256;
constexpr std::size_t kSmallWindow = 16;
constexpr std::uint32_t kDuplicatesAfterLoss = 3;
constexpr Duration kFirstTimeout = 500ms;
constexpr Duration kMinTimeout = 200ms;
constexpr Duration kMaxTimeout = 4s;
constexpr Duration kMinVariation = 10ms;

struct Message {
    std::string operator()(const Stalled& e) const {
        return fmt::format(
            "file transfer stalled: no acknowledged progress for {} ms after {} retransmission timeouts "
            "(acknowledged "
            "{} bytes)",
            std::chrono::duration_cast<std::chrono::milliseconds>(e.since_progress).count(), e.timeouts,
            e.acked_bytes);
    }
    std::string operator()(const RecordedOutOfOrder& e) const {
        return fmt::format("file sender recorded block {}, expected {}", base::debug(e.recorded),
                           base::debug(e.expected));
    }
    std::string operator()(const WindowClosed&) const { return "file send window closed"; }
};

}  // namespace

std::string message(const FileFlowError& error) { return std::visit(Message{}, error); }

FileSendWindow::FileSendWindow(const Setup& setup)
    : file_size_(setup.file_size),
      window_(setup.large_window ? kLargeWindow : kSmallWindow),
      resends_(setup.large_window && !setup.reliable_transport),
      acked_bytes_(setup.start_offset),
      sent_bytes_(setup.start_offset),
      timeout_(kFirstTimeout) {}

bool FileSendWindow::is_open() const {
    return !all_sent() && in_flight_.size() < window_ && to_retransmit_.empty();
}

Outcome<FileFlowError> FileSendWindow::record_sent(FileBlock block, Instant now) {
    if (!is_open()) return fail(WindowClosed{});
    if (block.block_index != next_index() || block.offset != sent_bytes_ ||
        block.negotiated_size != file_size_ || block.data.empty()) {
        return fail(RecordedOutOfOrder{{block.block_index, block.offset}, {next_index(), sent_bytes_}});
    }
    if (in_flight_.empty()) waiting_since_ = now;
    sent_bytes_ = block.end();
    in_flight_.push_back({std::move(block), now});
    ++statistics_.sent;
    return {};
}

const FileBlock* FileSendWindow::next_retransmission(Instant now) {
    if (to_retransmit_.empty()) return nullptr;
    InFlight& again = in_flight_[to_retransmit_.front() - first_index_];
    to_retransmit_.pop_front();
    again.retransmitted = true;
    again.sent = now;
    last_resent_ = now;
    ++statistics_.resent;
    return &again.block;
}

FileSendWindow::AckResult FileSendWindow::on_ack(const FileBlockAck& ack, Instant now) {
    waiting_since_ = now;  // even without progress, the receiver is still there
    auto ignored = [this](AckResult why) {
        ++statistics_.ignored_acks;
        return why;
    };
    if (ack.acked_bytes == acked_bytes_ && ack.acked_index == first_index_ - 1) {
        on_duplicate_ack();
        return AckResult::Duplicate;
    }
    if (ack.acked_bytes < acked_bytes_) return ignored(AckResult::Stale);
    if (ack.acked_bytes > sent_bytes_) return ignored(AckResult::BeyondSent);
    std::uint64_t position = ack.acked_index - first_index_;
    if (position >= in_flight_.size() || in_flight_[position].block.end() != ack.acked_bytes) {
        return ignored(AckResult::NoSuchBlock);
    }

    const InFlight& last = in_flight_[position];
    measure(last.retransmitted ? std::nullopt : std::optional<Duration>(now - last.sent));
    in_flight_.erase(in_flight_.begin(), in_flight_.begin() + static_cast<std::ptrdiff_t>(position) + 1);
    first_index_ = ack.acked_index + 1;
    acked_bytes_ = ack.acked_bytes;
    std::erase_if(to_retransmit_, [this](std::uint64_t index) { return index < first_index_; });
    duplicates_in_a_row_ = 0;
    timeouts_in_a_row_ = 0;

    if (!recovery_end_) return AckResult::Advanced;
    if (acked_bytes_ >= *recovery_end_ || in_flight_.empty()) {
        recovery_end_.reset();
    } else if (resends_) {
        retransmit_first();
    }
    return AckResult::Advanced;
}

void FileSendWindow::on_duplicate_ack() {
    ++statistics_.duplicate_acks;
    if (in_flight_.empty() || ++duplicates_in_a_row_ != kDuplicatesAfterLoss || recovery_end_ || !resends_)
        return;
    recovery_end_ = sent_bytes_;
    retransmit_first();
}

void FileSendWindow::retransmit_first() {
    ++statistics_.fast_retransmits;
    if (std::find(to_retransmit_.begin(), to_retransmit_.end(), first_index_) != to_retransmit_.end()) return;
    to_retransmit_.push_back(first_index_);
}

/// A block that was sent twice has no round trip time, because either copy may have been acknowledged. The
/// timeout then remains as long as it is. Otherwise, if the round trip is longer than the first timeout, each
/// block would be sent twice and the round trip could never be measured.
void FileSendWindow::measure(std::optional<Duration> round_trip) {
    newest_round_trip_ = round_trip;
    if (!round_trip) return;
    if (round_trip_) {
        round_trip_variation_ =
            (3 * round_trip_variation_ + std::chrono::abs(*round_trip_ - *round_trip)) / 4;
        round_trip_ = (7 * *round_trip_ + *round_trip) / 8;
    } else {
        round_trip_ = round_trip;
        round_trip_variation_ = *round_trip / 2;
    }
    timeout_ = std::clamp(*round_trip_ + std::max(4 * round_trip_variation_, kMinVariation), kMinTimeout,
                          kMaxTimeout);
}

Outcome<FileFlowError> FileSendWindow::tick(Instant now) {
    if (in_flight_.empty()) return {};
    const Duration waiting = now - waiting_since_;
    if (waiting >= kFileSilence) return fail(Stalled{waiting, timeouts_in_a_row_, acked_bytes_});
    if (!resends_) return {};
    // While blocks are waiting to be sent again, the oldest one may be among them. They are sent when
    // acknowledgements arrive, and all of these can be lost.
    const Instant last_sent =
        to_retransmit_.empty() ? in_flight_.front().sent : std::max(in_flight_.front().sent, last_resent_);
    if (now - last_sent < timeout_) return {};

    ++timeouts_in_a_row_;
    ++statistics_.timeouts;
    timeout_ = std::min(2 * timeout_, kMaxTimeout);
    duplicates_in_a_row_ = 0;
    recovery_end_ = sent_bytes_;
    to_retransmit_.clear();
    for (std::size_t i = 0; i < in_flight_.size(); ++i) to_retransmit_.push_back(first_index_ + i);
    return {};
}

}  // namespace quillomar::protocol

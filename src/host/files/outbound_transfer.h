#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <vector>

#include "host/files/file_digest.h"
#include "host/files/file_pace.h"
#include "protocol/files/file_flow_window.h"

namespace quillomar::host {

/// An encoded FileMessage or FileBlock for the controller.
struct FilePayload {
    protocol::PayloadType type;
    Bytes payload;
};
using FileOutbox = std::vector<FilePayload>;

/// Sends a file to the controller.
class OutboundTransfer {
 public:
    /// `request` is the prefix of the controller's FileReadRequest. Nothing is sent again if `reliable_path`
    /// is true.
    OutboundTransfer(const protocol::FilePrefix& request, DigestedFile file, bool reliable_path);

    /// Returns the message that announces size and digest. The controller answers whether it accepts the
    /// file.
    protocol::FileMessage offer() const;
    bool accepted() const { return window_.has_value(); }
    /// Starts to send the file at this offset. The controller can repeat its answer.
    Outcome<FileRefusal> accept(std::uint64_t offset);
    /// `waited` is the time since the acknowledgement was received.
    void on_ack(const protocol::FileBlockAck& ack, Instant now, Duration waited);

    /// Adds the blocks that are due to the outbox: lost ones, and up to `allowance` bytes of new ones.
    /// Returns the size of the new ones. An error ends the transfer; it is a message for the log.
    std::expected<std::uint64_t, std::string> send_due(Instant now, std::uint64_t allowance,
                                                       FileOutbox& outbox);
    /// Returns true if a new block could be sent immediately.
    bool may_send() const { return window_ && window_->is_open() && window_->in_flight() < pace_.blocks(); }
    /// Returns true once the controller has received the file. Without flow control, once everything has been
    /// sent.
    bool done() const { return window_ && (window_->resends() ? window_->all_acked() : window_->all_sent()); }
    protocol::FileMessage last_message() const;
    std::uint64_t size() const { return file_.source.size; }

 private:
    bool wants_flow_control() const {
        return (request_.flags & protocol::FilePrefix::kWantsFlowControl) != 0;
    }
    void resend(Instant now, FileOutbox& outbox);
    std::expected<protocol::FileBlock, std::string> read_next_block();
    std::expected<ByteView, std::string> read(std::uint64_t offset);
    protocol::FilePrefix prefix() const { return {.transfer_id = request_.transfer_id}; }

    protocol::FilePrefix request_;
    DigestedFile file_;
    bool reliable_path_;

    std::uint64_t start_offset_ = 0;
    std::optional<protocol::FileSendWindow> window_;  ///< set once the controller has accepted the file
    FilePace pace_;
    std::size_t resend_budget_ = 0;  ///< blocks
    std::uint64_t seen_timeouts_ = 0;

    Bytes read_ahead_;  ///< read in advance, to make fewer system calls
    std::uint64_t read_ahead_offset_ = 0;
};

}  // namespace quillomar::host

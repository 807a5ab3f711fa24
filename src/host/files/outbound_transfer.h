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

/// What goes to the controller on the file channel: a FileMessage or a FileBlock, encoded.
struct FilePayload {
    protocol::PayloadType type;
    Bytes payload;
};
using FileOutbox = std::vector<FilePayload>;

/// A file on its way to the controller.
class OutboundTransfer {
 public:
    /// `request`: the prefix of the controller's FileReadRequest. `reliable_road`: nothing gets lost on it.
    OutboundTransfer(const protocol::FilePrefix& request, DigestedFile file, bool reliable_road);

    /// Tells the controller size and digest; it says whether it takes the file.
    protocol::FileMessage offer() const;
    bool accepted() const { return window_.has_value(); }
    /// It does, from this offset on. May come again.
    Outcome<FileRefusal> accept(std::uint64_t offset);
    void on_ack(const protocol::FileBlockAck& ack, Instant now);

    /// Puts into the outbox what may go out now, with at most so many bytes of new blocks. Gives how many it
    /// were. The transfer ends with the error, which is a text.
    std::expected<std::uint64_t, std::string> send_due(Instant now, std::uint64_t allowance,
                                                       FileOutbox& outbox);
    /// Whether a new block could go out at once.
    bool may_send() const { return window_ && window_->is_open() && window_->in_flight() < pace_.blocks(); }
    /// The controller has all of it, as far as it tells.
    bool done() const { return window_ && (window_->resends() ? window_->all_acked() : window_->all_sent()); }
    protocol::FileMessage last_word() const;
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
    bool reliable_road_;

    std::uint64_t start_offset_ = 0;
    std::optional<protocol::FileSendWindow> window_;  ///< once the controller has accepted
    FilePace pace_;
    std::size_t may_resend_ = 0;  ///< blocks
    std::uint64_t seen_timeouts_ = 0;

    Bytes ahead_;  ///< read from the file in one go
    std::uint64_t ahead_offset_ = 0;
};

}  // namespace quillomar::host

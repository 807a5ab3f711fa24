#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "crypto/sha256.h"
#include "host/files/inbound_file.h"
#include "protocol/files/file_reorder.h"

namespace quillomar::host {

/// Receives a file from the controller. Any error ends the transfer and removes the partial file.
class InboundTransfer {
 public:
    /// `offer` is the controller's FileWriteOffer, and `prefix` the prefix of that message.
    InboundTransfer(const protocol::FilePrefix& prefix, protocol::FileReadRequest offer, Instant now)
        : prefix_(prefix),
          offer_(std::move(offer)),
          progress_{.size = offer_.size, .state = protocol::FileTransferState::Idle},
          last_progress_(now) {}

    const protocol::FileReadRequest& offer() const { return offer_; }

    /// Creates the file, and returns the message that tells the controller to start.
    std::expected<protocol::FileMessage, FileRefusal> on_digest(const protocol::FilePrefix& prefix,
                                                                const protocol::FileDigest& digest,
                                                                const RootedDir& root, Instant now);
    std::expected<protocol::FileBlockAck, FileRefusal> on_block(protocol::FileBlock block, Instant now);
    /// Gives the complete file its final name, and returns the confirmation for the controller.
    std::expected<protocol::FileDone, FileRefusal> on_done(const protocol::FileDone& done);

    /// Time at which data was last received.
    Instant last_progress() const { return last_progress_; }

 private:
    bool has_flow_control() const { return (prefix_.flags & protocol::FilePrefix::kWantsFlowControl) != 0; }

    protocol::FilePrefix prefix_;
    protocol::FileReadRequest offer_;
    std::optional<InboundFile> file_;  ///< set once the digest is known
    Bytes expected_digest_;
    std::optional<protocol::FileMessage> decision_;

    protocol::FileProgress progress_;
    protocol::FileReorderBuffer reorder_;
    std::vector<protocol::FileBlock> in_order_;
    crypto::Sha256 hasher_;
    Instant last_progress_;
};

}  // namespace quillomar::host

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "crypto/sha256.h"
#include "host/files/inbound_file.h"
#include "protocol/files/file_reorder.h"

namespace quillomar::host {

/// A file on its way from the controller. Whatever goes wrong ends the transfer, and nothing of it stays.
class InboundTransfer {
 public:
    /// `offer`: the FileWriteOffer, `prefix` the one it came with.
    InboundTransfer(const protocol::FilePrefix& prefix, protocol::FileReadRequest offer, Instant now)
        : prefix_(prefix),
          offer_(std::move(offer)),
          progress_{.size = offer_.size, .state = protocol::FileTransferState::Idle},
          last_progress_(now) {}

    const protocol::FileReadRequest& offer() const { return offer_; }

    /// Creates the file; the answer tells the controller to begin.
    std::expected<protocol::FileMessage, FileRefusal> on_digest(const protocol::FilePrefix& prefix,
                                                                const protocol::FileDigest& digest,
                                                                const RootedDir& root, Instant now);
    std::expected<protocol::FileBlockAck, FileRefusal> on_block(protocol::FileBlock block, Instant now);
    /// Gives the file its name. The answer confirms it.
    std::expected<protocol::FileDone, FileRefusal> on_done(const protocol::FileDone& done);

    /// When it got on the last time.
    Instant last_progress() const { return last_progress_; }

 private:
    bool has_flow_control() const { return (prefix_.flags & protocol::FilePrefix::kWantsFlowControl) != 0; }

    protocol::FilePrefix prefix_;
    protocol::FileReadRequest offer_;
    std::optional<InboundFile> file_;  ///< once the digest is known
    Bytes expected_digest_;
    std::optional<protocol::FileMessage> decision_;

    protocol::FileProgress progress_;
    protocol::FileReorderBuffer reorder_;
    std::vector<protocol::FileBlock> in_order_;
    crypto::Sha256 hasher_;
    Instant last_progress_;
};

}  // namespace quillomar::host

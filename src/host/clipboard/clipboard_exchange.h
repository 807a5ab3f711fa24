#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "crypto/suite.h"
#include "host/link/session_link.h"
#include "host/link/session_part.h"
#include "platform/clipboard.h"
#include "protocol/clipboard/clipboard_transfer.h"
#include "protocol/control/host_info.h"

namespace quillomar::host {

/// Keeps the clipboards of the host and the controller in sync. Not thread-safe; used by the stream loop.
/// Errors are messages for the log and don't end the session.
class ClipboardExchange : public SessionPart {
 public:
    /// `abilities` is what the controller has reported about itself; it can be set later. A text that is
    /// already on the host's clipboard isn't sent. If `clipboard` is nullptr, all texts from the controller
    /// are refused.
    ClipboardExchange(SessionLink& link, const std::optional<protocol::HostInfoRequestBody>& abilities,
                      std::shared_ptr<platform::Clipboard> clipboard, Instant now);

    /// Handles a decrypted message from the controller.
    Outcome<std::string> receive(ByteView payload, Instant now);

    /// Sends a text that was copied on the host, and continues the transfer in progress.
    StreamStep housekeeping(Instant now) override;
    Instant next_due() const override;
    void restart(Instant now) override;

 private:
    Outcome<std::string> poll(Instant now);
    bool controller_takes_chunks() const;
    Outcome<std::string> send_if_new(std::string text, Instant now);
    Outcome<std::string> send_in_chunks(std::string text, Instant now);
    Outcome<std::string> send_whole(std::string text);
    Outcome<std::string> continue_transfer(Instant now);

    Outcome<std::string> handle(const protocol::ClipboardPayload& whole, Instant now);
    Outcome<std::string> handle(const protocol::ClipboardChunk& chunk, Instant now);
    Outcome<std::string> handle(const protocol::ClipboardChunkAck& ack, Instant now);
    Outcome<std::string> put_on_clipboard(std::string text);

    SessionLink& link_;
    const std::optional<protocol::HostInfoRequestBody>& abilities_;
    const std::shared_ptr<platform::Clipboard> clipboard_;

    std::int64_t seen_change_ = 0;  ///< change count of the clipboard
    Instant next_poll_;
    std::optional<std::string> pending_text_;  ///< waits until the controller has reported its capabilities
    std::optional<crypto::Hash> from_controller_;  ///< digest of its last text, which isn't sent back
    std::optional<crypto::Hash> too_large_;        ///< digest of the last text if it was too large to send

    std::optional<protocol::ClipboardChunkSender> outgoing_;
    bool undelivered_ = false;  ///< the controller hasn't received the latest text
    std::uint32_t next_transfer_id_ = 1;
    protocol::ClipboardChunkReceiver incoming_;
};

}  // namespace quillomar::host

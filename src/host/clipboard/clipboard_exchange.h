#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "crypto/suite.h"
#include "host/link/session_link.h"
#include "platform/clipboard.h"
#include "protocol/clipboard/clipboard_transfer.h"
#include "protocol/control/host_info.h"

namespace quillomar::host {

/// Makes what is copied on the host ready to paste at the controller, and the other way round. Belongs to the
/// stream loop. Its errors are texts for the log: the session goes on.
class ClipboardExchange {
 public:
    /// `abilities`: what the controller has said of itself so far; it may do so later. What lies on the
    /// clipboard already stays private. Without a clipboard every text is refused.
    ClipboardExchange(SessionLink& link, const std::optional<protocol::HostInfoRequestBody>& abilities,
                      std::shared_ptr<platform::Clipboard> clipboard, Instant now);

    /// Sends what was copied on the host, and what of it is still on its way.
    Outcome<std::string> poll(Instant now);
    /// When that will have something to do.
    Instant due() const;
    /// Takes a message of the controller, decrypted.
    Outcome<std::string> receive(ByteView payload, Instant now);
    /// The controller has connected anew.
    void restart();

 private:
    bool controller_takes_chunks() const;
    Outcome<std::string> offer(std::string text, Instant now);
    Outcome<std::string> send_in_chunks(std::string text, const crypto::Hash& digest, Instant now);
    Outcome<std::string> send_whole(std::string text, const crypto::Hash& digest);
    Outcome<std::string> continue_transfer(Instant now);

    Outcome<std::string> take(const protocol::ClipboardPayload& whole, Instant now);
    Outcome<std::string> take(const protocol::ClipboardChunk& chunk, Instant now);
    Outcome<std::string> take(const protocol::ClipboardChunkAck& ack, Instant now);
    Outcome<std::string> put_on_clipboard(std::string text);

    SessionLink& link_;
    const std::optional<protocol::HostInfoRequestBody>& abilities_;
    const std::shared_ptr<platform::Clipboard> clipboard_;

    std::int64_t seen_change_ = 0;  ///< the clipboard's change count
    Instant next_look_;
    std::optional<std::string> held_text_;  ///< until the controller has said what it can do
    // Digests, by which a text is known that comes back.
    std::optional<crypto::Hash> from_controller_;
    std::optional<crypto::Hash> to_controller_;

    struct Outgoing {
        protocol::ClipboardChunkSender sender;
        crypto::Hash digest;
    };
    std::optional<Outgoing> outgoing_;
    bool undelivered_ = false;  ///< the controller hasn't received the latest text
    std::uint32_t next_transfer_id_ = 1;
    protocol::ClipboardChunkReceiver incoming_;
};

}  // namespace quillomar::host

#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>

#include "client/link/outbound_arbiter.h"
#include "protocol/clipboard/clipboard_transfer.h"

namespace quillomar::client {

/// Transfers clipboard text to and from the host, in chunks or in a single message, depending on what the
/// host supports. Thread-safe.
class ClipboardLink {
 public:
    ClipboardLink(OutboundArbiter outbound, Instant now) : outbound_(std::move(outbound)), created_(now) {}

    /// Sends a text. Cancels the transfer of an earlier text. The error message is a code that the user
    /// interface translates.
    Outcome<transport::ConnectError> send_text(std::string text, Instant now);
    /// Returns the newest text from the host, or std::nullopt if it was already returned.
    std::optional<std::string> take_text();
    /// Returns true once after a text was copied on the host that is too long to be sent.
    bool take_too_large();
    /// Returns true if take_text() or take_too_large() has something to return.
    bool has_updates() const;

    // For the I/O loop, when something is received from the host
    void on_host_capabilities(std::uint32_t capabilities);
    void on_payload(ByteView payload, Instant now);

    /// Sends the chunks that are due, and drops incomplete transfers after a timeout. Must be called at least
    /// every 25 ms.
    void tick(Instant now);
    /// Requests the host's capabilities again if they haven't been received. Makes a limited number of
    /// attempts.
    void request_capabilities(Instant now);

 private:
    using Result = Outcome<transport::ConnectError>;

    /// Returns the message that contains the whole text, or std::nullopt if the text is sent in chunks.
    std::expected<std::optional<Bytes>, std::string_view> plan_send(std::string text, Instant now);
    std::optional<std::string> reason_to_ignore_whole_text() const;
    void receive(const protocol::ClipboardPayload& whole);
    void receive(const protocol::ClipboardChunk& chunk, Instant now);
    Result send(OutboundLane lane, Bytes payload) const;
    void answer(const protocol::ClipboardChunkAck& ack) const;

    const OutboundArbiter outbound_;
    const Instant created_;

    mutable std::mutex link_lock_;  ///< protects all members below
    std::optional<std::uint32_t> host_capabilities_;
    int capability_requests_ = 0;
    std::optional<Instant> last_capability_request_;

    std::uint32_t next_transfer_id_ = 1;
    std::optional<protocol::ClipboardChunkSender> outgoing_;
    protocol::ClipboardChunkReceiver incoming_;
    std::optional<std::string> received_text_;
    bool too_large_ = false;  ///< the host's latest text was too large to send
};

}  // namespace quillomar::client

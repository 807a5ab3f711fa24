#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>

#include "client/link/outbound_arbiter.h"
#include "protocol/clipboard/clipboard_transfer.h"

namespace quillomar::client {

/// Takes clipboard texts to the host and from it, whole or in chunks, as the host understands them. Any
/// thread may call it.
class ClipboardLink {
 public:
    ClipboardLink(OutboundArbiter outbound, Instant now) : outbound_(std::move(outbound)), created_(now) {}

    /// Sends a text, in place of one that is still on its way. The message of an error is a code by which the
    /// user interface tells what to say.
    Outcome<transport::ConnectError> send_text(std::string text, Instant now);
    /// The host's newest text that nobody has taken yet.
    std::optional<std::string> take_text();
    /// Returns true once after a text was copied on the host that is too long to be sent.
    bool take_too_large();
    /// Returns true if one of these has something to return.
    bool has_news() const;

    // The I/O loop passes on what comes from the host.
    void on_host_capabilities(std::uint32_t capabilities);
    void on_payload(ByteView payload, Instant now);

    /// Sends the chunks that are due and drops what stays incomplete. Every 25 ms at least.
    void tick(Instant now);
    /// Asks a host that hasn't said what it can do again, now and then.
    void ask_for_capabilities(Instant now);

 private:
    using Result = Outcome<transport::ConnectError>;

    /// The message that carries the whole text; nothing when it travels in chunks.
    std::expected<std::optional<Bytes>, std::string_view> plan_send(std::string text, Instant now);
    std::optional<std::string> why_no_whole_text() const;
    void take(const protocol::ClipboardPayload& whole);
    void take(const protocol::ClipboardChunk& chunk, Instant now);
    Result send(OutboundLane lane, Bytes payload) const;
    void answer(const protocol::ClipboardChunkAck& ack) const;

    const OutboundArbiter outbound_;
    const Instant created_;

    mutable std::mutex link_lock_;  ///< for all below
    std::optional<std::uint32_t> host_capabilities_;
    int questions_ = 0;
    std::optional<Instant> last_question_;

    std::uint32_t next_transfer_id_ = 1;
    std::optional<protocol::ClipboardChunkSender> outgoing_;
    protocol::ClipboardChunkReceiver incoming_;
    std::optional<std::string> received_text_;
    bool too_large_ = false;  ///< the host's latest text
};

}  // namespace quillomar::client

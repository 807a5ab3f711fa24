#include "client/clipboard/clipboard_link.h"

#include <fmt/format.h>

#include "client/link/host_info_request.h"
#include "transport/connection_diagnostics.h"

namespace quillomar::client {
namespace {

using protocol::ClipboardPayload;
using transport::diagnostic_event;
using transport::connect_error::Protocol;

constexpr Duration kHostAnswersWithin = 5s;
constexpr int kMaxRequests = 60;

bool announces_too_large_text(const protocol::ClipboardWireError& refusal) {
    const auto* chunk = std::get_if<protocol::clipboard_wire_error::Chunk>(&refusal);
    return chunk && std::holds_alternative<protocol::clipboard_chunk_error::TextTooLarge>(chunk->error);
}

void record_drop(std::string error) {
    diagnostic_event("[09]", "clipboard_payload_drop", {{"error", std::move(error)}});
}

}  // namespace

ClipboardLink::Result ClipboardLink::send_text(std::string text, Instant now) {
    const std::size_t length = text.size();
    std::lock_guard lock(link_lock_);
    auto whole = plan_send(std::move(text), now);
    if (!whole) return fail(Protocol{whole.error()});
    if (*whole) return send(OutboundLane::Clipboard, **std::move(whole));
    diagnostic_event("[09]", "clipboard_chunked_send_started", {{"bytes", std::to_string(length)}});
    return {};
}

std::expected<std::optional<Bytes>, std::string_view> ClipboardLink::plan_send(std::string text,
                                                                               Instant now) {
    if (text.size() > protocol::kMaxClipboardTextLen) return fail("clipboard_too_large");
    if (!host_capabilities_) {
        const bool may_still_answer = now - created_ < kHostAnswersWithin;
        return fail(may_still_answer ? "clipboard_host_caps_pending" : "clipboard_host_caps_unknown");
    }
    if (*host_capabilities_ & protocol::HostInfoBody::kChunkedClipboard) {
        if (text.empty()) return fail("clipboard_empty");
        auto sender = protocol::ClipboardChunkSender::create(next_transfer_id_, std::move(text), now);
        if (!sender) return fail("clipboard encode failed");
        if (++next_transfer_id_ == 0) next_transfer_id_ = 1;
        outgoing_ = *std::move(sender);
        return std::nullopt;
    }
    if (text.size() > ClipboardPayload::kMaxLenInOneFrame) return fail("clipboard_peer_unsupported");
    auto whole = ClipboardPayload::new_text(std::move(text));
    auto encoded = whole ? whole->encode() : fail(whole.error());
    if (!encoded) return fail("clipboard encode failed");
    outgoing_.reset();
    return *std::move(encoded);
}

bool ClipboardLink::has_updates() const {
    std::lock_guard lock(link_lock_);
    return received_text_ || too_large_;
}

std::optional<std::string> ClipboardLink::take_text() {
    std::lock_guard lock(link_lock_);
    return std::exchange(received_text_, std::nullopt);
}

bool ClipboardLink::take_too_large() {
    std::lock_guard lock(link_lock_);
    return std::exchange(too_large_, false);
}

void ClipboardLink::on_host_capabilities(std::uint32_t capabilities) {
    std::lock_guard lock(link_lock_);
    host_capabilities_ = capabilities;
}

void ClipboardLink::on_payload(ByteView payload, Instant now) {
    auto message = protocol::decode_clipboard_wire(payload);
    std::lock_guard lock(link_lock_);
    if (!message) {
        too_large_ |= announces_too_large_text(message.error());
        return record_drop(base::debug(message.error()));
    }
    if (const auto* whole = std::get_if<ClipboardPayload>(&*message)) return receive(*whole);
    if (const auto* chunk = std::get_if<protocol::ClipboardChunk>(&*message)) return receive(*chunk, now);
    if (outgoing_) outgoing_->on_ack(std::get<protocol::ClipboardChunkAck>(*message), now);
}

/// Returns the reason why an unchunked text must be ignored, or std::nullopt if it is acceptable. Unchunked
/// texts aren't numbered, so one that arrives late could replace a newer one.
std::optional<std::string> ClipboardLink::reason_to_ignore_whole_text() const {
    if (!host_capabilities_) return "single-frame text before the host stated its capabilities";
    if (*host_capabilities_ & protocol::HostInfoBody::kChunkedClipboard)
        return "single-frame text from a host that orders transfers";
    if (incoming_.chunked_seen()) return "single-frame text after chunked transfers";
    return std::nullopt;
}

void ClipboardLink::receive(const ClipboardPayload& whole) {
    if (auto reason = reason_to_ignore_whole_text()) return record_drop(*std::move(reason));
    auto text = whole.text();
    if (!text) return record_drop(base::debug(text.error()));
    received_text_ = *std::move(text);
}

void ClipboardLink::receive(const protocol::ClipboardChunk& chunk, Instant now) {
    using enum protocol::ReceiptEvent;
    protocol::ChunkReceipt receipt = incoming_.on_chunk(chunk, now);
    if (receipt.text) {
        received_text_ = *std::move(receipt.text);
        receipt.ack = incoming_.finish(chunk.transfer_id, true, now);
    }
    if (receipt.ack) answer(*receipt.ack);
    if (receipt.event == IntegrityFailed || receipt.event == Mismatch || receipt.event == RateLimited) {
        record_drop(fmt::format("chunked transfer {}: {}", chunk.transfer_id, base::debug(receipt.event)));
    }
}

void ClipboardLink::answer(const protocol::ClipboardChunkAck& ack) const {
    if (auto encoded = ack.encode()) (void)send(OutboundLane::Control, *std::move(encoded));
}

ClipboardLink::Result ClipboardLink::send(OutboundLane lane, Bytes payload) const {
    return outbound_.send(lane, {.payload_type = protocol::PayloadType::ClipboardText,
                                 .payload = std::move(payload),
                                 .timestamp_us = base::unix_time_us()});
}

void ClipboardLink::tick(Instant now) {
    std::lock_guard lock(link_lock_);
    if (incoming_.expire(now)) diagnostic_event("[09]", "clipboard_chunked_receive_timed_out");
    if (!outgoing_) return;
    for (Bytes& chunk : outgoing_->poll(now)) (void)send(OutboundLane::Clipboard, std::move(chunk));
    if (!outgoing_->outcome()) return;
    diagnostic_event("[09]", "clipboard_chunked_send_ended",
                     {{"transfer_id", std::to_string(outgoing_->transfer_id())},
                      {"outcome", base::debug(*outgoing_->outcome())}});
    outgoing_.reset();
}

void ClipboardLink::request_capabilities(Instant now) {
    std::lock_guard lock(link_lock_);
    if (host_capabilities_ || capability_requests_ == kMaxRequests ||
        now - last_capability_request_.value_or(created_) < kHostAnswersWithin) {
        return;
    }
    ++capability_requests_;
    last_capability_request_ = now;
    (void)outbound_.send(OutboundLane::Control, host_info_request());
    diagnostic_event("[09]", "clipboard_host_caps_rerequest");
}

}  // namespace quillomar::client

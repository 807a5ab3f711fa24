#include "host/clipboard/clipboard_exchange.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "crypto/sha256.h"
#include "host/link/control_messages.h"

namespace quillomar::host {
namespace {

using protocol::ClipboardChunk;
using protocol::ClipboardChunkAck;
using protocol::ClipboardPayload;

constexpr Duration kPollInterval = 300ms;

crypto::Hash clipboard_text_digest(std::string_view text) {
    crypto::Sha256 digest;
    digest.update(bytes_of("quillomar-clipboard-text-v1"));
    digest.update(bytes_of(text));
    return digest.finish();
}

}  // namespace

ClipboardExchange::ClipboardExchange(SessionLink& link,
                                     const std::optional<protocol::HostInfoRequestBody>& abilities,
                                     std::shared_ptr<platform::Clipboard> clipboard, Instant now)
    : link_(link), abilities_(abilities), clipboard_(std::move(clipboard)), next_poll_(now) {
    if (clipboard_) seen_change_ = clipboard_->change_count();
}

void ClipboardExchange::restart(Instant) {
    // The latest text may have been lost with the old connection. The next poll() then sends it again.
    if (pending_text_ || outgoing_ || undelivered_) {
        seen_change_ = -1;
    }
    undelivered_ = false;
    pending_text_.reset();
    outgoing_.reset();
    next_transfer_id_ = 1;
    incoming_ = {};
}

bool ClipboardExchange::controller_takes_chunks() const {
    return abilities_ && (abilities_->capabilities & protocol::HostInfoRequestBody::kChunkedClipboard) != 0;
}

StreamStep ClipboardExchange::housekeeping(Instant now) {
    if (auto polled = poll(now); !polled) {
        fmt::print(stderr, "    [clipboard] local poll/send failed: {}\n", polled.error());
    }
    return {};
}

Outcome<std::string> ClipboardExchange::poll(Instant now) {
    TRY_DO(continue_transfer(now));
    if (incoming_.expire(now)) {
        fmt::print(stderr, "    [clipboard] incoming chunked text timed out incomplete; discarded\n");
    }
    if (abilities_ && pending_text_) TRY_DO(send_if_new(*std::exchange(pending_text_, std::nullopt), now));
    if (!clipboard_ || now < next_poll_) return {};
    next_poll_ = now + kPollInterval;
    const std::int64_t change = clipboard_->change_count();
    if (change == seen_change_) return {};
    auto text = clipboard_->text();
    if (!text) return {};
    seen_change_ = change;
    return send_if_new(*std::move(text), now);
}

Instant ClipboardExchange::next_due() const {
    return std::min(clipboard_ ? next_poll_ : Instant::max(),
                    outgoing_ ? outgoing_->next_due() : Instant::max());
}

/// Sends a text that was copied on the host, unless it has come from the controller. If the user copies the
/// same text again, it is sent again, because the controller's clipboard may contain an image by now.
Outcome<std::string> ClipboardExchange::send_if_new(std::string text, Instant now) {
    const crypto::Hash digest = clipboard_text_digest(text);
    if (from_controller_ == digest || too_large_ == digest) return {};
    from_controller_.reset();
    too_large_.reset();
    if (text.size() > protocol::kMaxClipboardTextLen) {
        fmt::print(stderr, "    [clipboard] local text not sent: {} bytes is over the {} byte limit\n",
                   text.size(), protocol::kMaxClipboardTextLen);
        if (!controller_takes_chunks()) return {};
        too_large_ = digest;  // one message is enough if the text is copied again
        return send_clipboard_too_large(link_, text.size());
    }
    if (!abilities_) {
        if (!pending_text_) {
            fmt::print(stderr,
                       "    [clipboard] local text held: the controller has not stated its clipboard "
                       "capabilities yet\n");
        }
        pending_text_ = std::move(text);
        return {};
    }
    return controller_takes_chunks() ? send_in_chunks(std::move(text), now) : send_whole(std::move(text));
}

Outcome<std::string> ClipboardExchange::send_in_chunks(std::string text, Instant now) {
    if (text.empty()) return {};
    const std::size_t length = text.size();
    auto sender = protocol::ClipboardChunkSender::create(next_transfer_id_, std::move(text), now).value();
    fmt::print(stderr, "    [clipboard] sending {} bytes as {} chunks (transfer {})\n", length,
               sender.chunk_count(), next_transfer_id_);
    if (++next_transfer_id_ == 0) next_transfer_id_ = 1;
    outgoing_ = std::move(sender);
    return continue_transfer(now);
}

Outcome<std::string> ClipboardExchange::send_whole(std::string text) {
    if (text.size() > ClipboardPayload::kMaxLenInOneFrame) {
        fmt::print(stderr,
                   "    [clipboard] local text not sent: {} bytes needs chunked transfer and this controller "
                   "does not support it (4.1.29 or older)\n",
                   text.size());
        return {};
    }
    const auto whole = ClipboardPayload::new_text(std::move(text));
    auto body = whole ? whole->encode() : fail(whole.error());
    if (!body) return fail("encode clipboard text: " + base::debug(body.error()));
    return send_clipboard_frame(link_, *std::move(body));
}

Outcome<std::string> ClipboardExchange::continue_transfer(Instant now) {
    if (!outgoing_) return {};
    for (Bytes& chunk : outgoing_->poll(now)) TRY_DO(send_clipboard_frame(link_, std::move(chunk)));
    const auto outcome = outgoing_->outcome();
    if (!outcome) return {};
    fmt::print(stderr, "    [clipboard] chunked transfer {} ended: {}\n", outgoing_->transfer_id(),
               base::debug(*outcome));
    undelivered_ = outcome != protocol::ChunkSendOutcome::Delivered;
    outgoing_.reset();
    return {};
}

Outcome<std::string> ClipboardExchange::receive(ByteView payload, Instant now) {
    const auto message = protocol::decode_clipboard_wire(payload);
    if (!message) return fail("bad payload: " + base::debug(message.error()));
    return std::visit([&](const auto& body) { return handle(body, now); }, *message);
}

/// Refuses a single-frame text that could replace a newer one because it arrives late: only chunked texts are
/// numbered.
Outcome<std::string> ClipboardExchange::handle(const ClipboardPayload& whole, Instant) {
    auto dropped = [](std::string_view why) {
        return fail(fmt::format("single-frame text {}: dropped", why));
    };
    if (!abilities_) return dropped("before the controller stated its capabilities");
    if (controller_takes_chunks()) return dropped("from a controller that orders transfers");
    if (incoming_.chunked_seen()) return dropped("after chunked transfers");
    auto text = whole.text();
    if (!text) return fail(base::debug(text.error()));
    return put_on_clipboard(*std::move(text));
}

Outcome<std::string> ClipboardExchange::handle(const ClipboardChunkAck& ack, Instant now) {
    if (outgoing_) outgoing_->on_ack(ack, now);
    return continue_transfer(now);
}

Outcome<std::string> ClipboardExchange::handle(const ClipboardChunk& chunk, Instant now) {
    using enum protocol::ReceiptEvent;
    protocol::ChunkReceipt receipt = incoming_.on_chunk(chunk, now);
    if (receipt.event == IntegrityFailed || receipt.event == Mismatch) {
        fmt::print(stderr, "    [clipboard] chunked text {} refused: {}\n", chunk.transfer_id,
                   base::debug(receipt.event));
    }
    Outcome<std::string> written;
    if (receipt.text) {
        written = put_on_clipboard(*std::move(receipt.text));
        receipt.ack = incoming_.finish(chunk.transfer_id, written.has_value(), now);
    }
    if (!receipt.ack) return written;
    auto answer = receipt.ack->encode();
    if (!answer) return fail("encode clipboard answer: " + base::debug(answer.error()));
    TRY_DO(send_clipboard_frame(link_, *std::move(answer)));
    return written;
}

Outcome<std::string> ClipboardExchange::put_on_clipboard(std::string text) {
    const crypto::Hash digest = clipboard_text_digest(text);
    if (!clipboard_) return fail(std::string("this host has no clipboard"));
    if (from_controller_ == digest && clipboard_->change_count() == seen_change_) return {};
    if (!clipboard_->set_text(std::move(text))) return fail(std::string("NSPasteboard setString failed"));
    // The next poll() recognizes the text by this, unless the user has copied something else by then.
    from_controller_ = digest;
    too_large_.reset();
    return {};
}

}  // namespace quillomar::host

#include "protocol/clipboard/clipboard_transfer.h"

#include <algorithm>
#include <utility>

#include "base/utf8.h"
#include "crypto/suite.h"

namespace quillomar::protocol {
namespace {

constexpr std::size_t kBatchChunks = 16;
constexpr Duration kBatchInterval = 20ms;
constexpr Duration kRoundTimeout = 600ms;
/// Chunks per round after the network has dropped the end of a round, because its queue was full. At 300
/// kbit/s, they take a third of a second.
constexpr std::size_t kShortRound = 8;
constexpr Duration kShortRoundTimeout = 1s;  // more than a short round takes at 128 kbit/s
constexpr int kMaxRounds = 12;
constexpr Duration kTransferLimit = 30s;

constexpr unsigned kMaxTokens = 4;
constexpr Duration kTokenInterval = 250ms;
constexpr Duration kPartialAckInterval = 50ms;
constexpr Duration kFinalAckInterval = 200ms;

crypto::Hash sha256(std::string_view text) { return crypto::default_suite().transcript_hash(bytes_of(text)); }

/// Compares transfer ids, which wrap around to 0.
bool is_newer(std::uint32_t id, std::uint32_t than) { return static_cast<std::int32_t>(id - than) > 0; }

bool is_due(std::optional<Instant> last, Duration interval, Instant now) {
    return !last || now - *last >= interval;
}

}  // namespace

std::expected<ClipboardChunkSender, ClipboardChunkError> ClipboardChunkSender::create(
    std::uint32_t transfer_id, std::string text, Instant now) {
    if (text.empty()) return fail(clipboard_chunk_error::EmptyText{});
    if (text.size() > kMaxClipboardTextLen) return fail(clipboard_chunk_error::TextTooLarge{text.size()});
    return ClipboardChunkSender(transfer_id, std::move(text), now);
}

ClipboardChunkSender::ClipboardChunkSender(std::uint32_t transfer_id, std::string text, Instant now)
    : text_(std::move(text)),
      transfer_id_(transfer_id),
      sha256_(sha256(text_)),
      acked_((text_.size() + ClipboardChunk::kMaxSize - 1) / ClipboardChunk::kMaxSize),
      created_(now),
      next_batch_(now) {
    queue_missing();
}

void ClipboardChunkSender::queue_missing() {
    for (std::size_t i = 0; i < acked_.size(); ++i) {
        if (!acked_[i]) queue_.push_back(static_cast<std::uint16_t>(i));
    }
    // If all chunks are acknowledged but the final answer is missing, the last chunk makes the receiver send
    // it again.
    if (queue_.empty()) queue_.push_back(static_cast<std::uint16_t>(acked_.size() - 1));
    if (end_was_lost_ && queue_.size() > kShortRound) queue_.resize(kShortRound);
    end_of_round_ = queue_.back();
}

void ClipboardChunkSender::start_round(Instant now) {
    queue_.clear();
    if (++round_ > kMaxRounds) {
        outcome_ = ChunkSendOutcome::TimedOut;
        return;
    }
    queue_missing();
    round_sent_.reset();
    next_batch_ = std::max(next_batch_, now);
}

std::vector<Bytes> ClipboardChunkSender::poll(Instant now) {
    if (outcome_) return {};
    if (now - created_ >= kTransferLimit) {
        outcome_ = ChunkSendOutcome::TimedOut;
        return {};
    }
    if (round_sent_) {
        if (now < next_due()) return {};
        end_was_lost_ = true;
        start_round(now);
        if (outcome_) return {};
    }
    if (now < next_batch_) return {};

    std::vector<Bytes> batch;
    while (!queue_.empty() && batch.size() < kBatchChunks) {
        std::uint16_t index = queue_.front();
        queue_.pop_front();
        bool ends_round = queue_.empty();
        if (!acked_[index] || ends_round) batch.push_back(encoded_chunk(index, ends_round));
    }
    if (queue_.empty()) round_sent_ = now;
    next_batch_ = now + kBatchInterval;
    return batch;
}

Instant ClipboardChunkSender::next_due() const {
    if (!round_sent_) return next_batch_;
    return *round_sent_ + (end_was_lost_ ? kShortRoundTimeout : kRoundTimeout);
}

Bytes ClipboardChunkSender::encoded_chunk(std::uint16_t index, bool wants_ack) const {
    ClipboardChunk chunk;
    chunk.chunk_flags = wants_ack ? ClipboardChunk::kWantsAck : 0;
    chunk.transfer_id = transfer_id_;
    chunk.total_bytes = static_cast<std::uint32_t>(text_.size());
    chunk.chunk_count = static_cast<std::uint16_t>(acked_.size());
    chunk.chunk_index = index;
    chunk.text_sha256 = sha256_;
    ByteView all = bytes_of(text_);
    ByteView data = all.subspan(std::size_t{index} * chunk.chunk_size);
    data = data.first(std::min<std::size_t>(data.size(), chunk.chunk_size));
    chunk.data.assign(data.begin(), data.end());
    return chunk.encode().value();
}

void ClipboardChunkSender::on_ack(const ClipboardChunkAck& ack, Instant now) {
    if (outcome_ || ack.transfer_id != transfer_id_) return;
    switch (ack.status) {
        case ClipboardAckStatus::Complete: outcome_ = ChunkSendOutcome::Delivered; return;
        case ClipboardAckStatus::Rejected: outcome_ = ChunkSendOutcome::Rejected; return;
        case ClipboardAckStatus::Stale: outcome_ = ChunkSendOutcome::Stale; return;
        case ClipboardAckStatus::Partial: break;
    }
    if (ack.chunk_count != acked_.size()) return;
    for (std::size_t i = 0; i < acked_.size(); ++i) {
        if (!ack.has(i) || acked_[i]) continue;
        acked_[i] = true;
        round_ = 1;  // only rounds without progress are limited
    }
    // After a timeout, the end of the round may still be in flight.
    if (!round_sent_ || !ack.has(end_of_round_)) return;
    // The receiver doesn't acknowledge rounds that follow each other faster.
    next_batch_ = std::max(next_batch_, *round_sent_ + kPartialAckInterval + 10ms);
    start_round(now);
}

bool ClipboardChunkReceiver::Assembly::fits(const ClipboardChunk& chunk) const {
    return chunk.total_bytes == text.size() && chunk.chunk_size == chunk_size && chunk.text_sha256 == sha256;
}

ChunkReceipt ClipboardChunkReceiver::on_chunk(const ClipboardChunk& chunk, Instant now) {
    if (!chunk.check()) return {.event = ReceiptEvent::Mismatch};
    expire(now);
    if (!assembly_ || assembly_->transfer_id != chunk.transfer_id) {
        if (auto refusal = open(chunk, now)) return *std::move(refusal);
    }

    Assembly& assembly = *assembly_;
    if (!assembly.fits(chunk)) return refuse(ReceiptEvent::Mismatch, now);
    if (!assembly.received[chunk.chunk_index]) {
        std::size_t at = std::size_t{chunk.chunk_index} * chunk.chunk_size;
        std::copy(chunk.data.begin(), chunk.data.end(),
                  assembly.text.begin() + static_cast<std::ptrdiff_t>(at));
        assembly.received[chunk.chunk_index] = true;
        ++assembly.received_count;
    }
    if (assembly.received_count == assembly.received.size()) return complete(now);

    ChunkReceipt receipt;
    bool wants_ack = (chunk.chunk_flags & ClipboardChunk::kWantsAck) != 0;
    if (wants_ack && is_due(assembly.last_partial_ack, kPartialAckInterval, now)) {
        receipt.ack = ClipboardChunkAck::partial(chunk.transfer_id, assembly.received);
        assembly.last_partial_ack = now;
    }
    return receipt;
}

std::optional<ChunkReceipt> ClipboardChunkReceiver::open(const ClipboardChunk& chunk, Instant now) {
    std::uint32_t id = chunk.transfer_id;
    if (final_status_ && final_status_->transfer_id == id) {
        ChunkReceipt receipt{.event = ReceiptEvent::AlreadyFinished};
        if (is_due(final_status_->last_sent, kFinalAckInterval, now)) {
            receipt.ack = final_answer(id, final_status_->status, now);
        }
        return receipt;
    }
    // The text is still being written to the clipboard. With the answer "stale", the sender would give up a
    // text that arrives.
    if (completed_ == id) return ChunkReceipt{.event = ReceiptEvent::AlreadyFinished};
    if (is_stale(id)) {
        ChunkReceipt receipt{.event = ReceiptEvent::Stale};
        if (is_due(last_stale_notice_, kFinalAckInterval, now)) {
            receipt.ack = ClipboardChunkAck{.transfer_id = id, .status = ClipboardAckStatus::Stale};
            last_stale_notice_ = now;
        }
        return receipt;
    }
    if (!take_token(now)) return ChunkReceipt{.event = ReceiptEvent::RateLimited};

    assembly_ = Assembly{.transfer_id = id,
                         .chunk_size = chunk.chunk_size,
                         .sha256 = chunk.text_sha256,
                         .opened = now,
                         .text = std::string(chunk.total_bytes, '\0'),
                         .received = std::vector<bool>(chunk.chunk_count)};
    if (completed_) finished_ = std::exchange(completed_, std::nullopt);
    chunked_seen_ = true;
    return std::nullopt;
}

bool ClipboardChunkReceiver::is_stale(std::uint32_t id) const {
    return (finished_ && !is_newer(id, *finished_)) || (completed_ && !is_newer(id, *completed_)) ||
           (assembly_ && !is_newer(id, assembly_->transfer_id));
}

bool ClipboardChunkReceiver::take_token(Instant now) {
    if (!last_refill_) last_refill_ = now;
    auto steps = (now - *last_refill_) / kTokenInterval;
    tokens_ = static_cast<unsigned>(std::min<std::int64_t>(kMaxTokens, tokens_ + steps));
    last_refill_ = tokens_ == kMaxTokens ? now : *last_refill_ + steps * kTokenInterval;
    if (tokens_ == 0) return false;
    --tokens_;
    return true;
}

ChunkReceipt ClipboardChunkReceiver::complete(Instant now) {
    if (sha256(assembly_->text) != assembly_->sha256 || !base::is_utf8(assembly_->text)) {
        return refuse(ReceiptEvent::IntegrityFailed, now);
    }
    completed_ = assembly_->transfer_id;
    ChunkReceipt receipt{.event = ReceiptEvent::Completed, .text = std::move(assembly_->text)};
    assembly_.reset();
    final_status_.reset();
    return receipt;
}

ChunkReceipt ClipboardChunkReceiver::refuse(ReceiptEvent event, Instant now) {
    std::uint32_t id = assembly_->transfer_id;
    assembly_.reset();
    return {.event = event, .ack = final_answer(id, ClipboardAckStatus::Rejected, now)};
}

ClipboardChunkAck ClipboardChunkReceiver::final_answer(std::uint32_t id, ClipboardAckStatus status,
                                                       Instant now) {
    final_status_ = FinalStatus{id, status, now};
    return {.transfer_id = id, .status = status};
}

std::optional<ClipboardChunkAck> ClipboardChunkReceiver::finish(std::uint32_t transfer_id, bool written,
                                                                Instant now) {
    if (completed_ != transfer_id) return std::nullopt;
    finished_ = std::exchange(completed_, std::nullopt);
    return final_answer(transfer_id, written ? ClipboardAckStatus::Complete : ClipboardAckStatus::Rejected,
                        now);
}

bool ClipboardChunkReceiver::expire(Instant now) {
    if (!assembly_ || now - assembly_->opened < kTransferLimit) return false;
    assembly_.reset();
    return true;
}

}  // namespace quillomar::protocol

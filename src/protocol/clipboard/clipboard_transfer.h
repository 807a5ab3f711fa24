#pragma once

#include <deque>
#include <optional>

#include "base/clock.h"
#include "protocol/clipboard/clipboard.h"

namespace quillomar::protocol {

enum class ChunkSendOutcome { Delivered, Rejected, Stale, TimedOut };
DEBUG_ENUM(ChunkSendOutcome, Delivered, Rejected, Stale, TimedOut)

/// Sends one text in chunks, in rounds, until the receiver has all of it or 30 seconds have passed.
class ClipboardChunkSender {
 public:
    static std::expected<ClipboardChunkSender, ClipboardChunkError> create(std::uint32_t transfer_id,
                                                                           std::string text, Instant now);

    /// The chunk messages to send now, often none. Call it whenever they are due.
    std::vector<Bytes> poll(Instant now);
    /// When there will be some, unless an answer comes before.
    Instant due() const;
    void on_ack(const ClipboardChunkAck& ack, Instant now);

    std::uint32_t transfer_id() const { return transfer_id_; }
    std::size_t chunk_count() const { return acked_.size(); }
    /// Empty while the transfer runs.
    std::optional<ChunkSendOutcome> outcome() const { return outcome_; }

 private:
    ClipboardChunkSender(std::uint32_t transfer_id, std::string text, Instant now);
    void start_round(Instant now);
    void queue_missing();
    Bytes encoded_chunk(std::uint16_t index, bool wants_ack) const;

    std::string text_;
    std::uint32_t transfer_id_;
    std::array<std::uint8_t, 32> sha256_;
    std::vector<bool> acked_;
    std::deque<std::uint16_t> queue_;  ///< what this round still has to send
    int round_ = 1;
    Instant created_;
    Instant next_batch_;
    std::optional<Instant> round_sent_;  ///< when the last chunk of this round went out
    std::optional<ChunkSendOutcome> outcome_;
};

enum class ReceiptEvent {
    Progress,
    Completed,
    IntegrityFailed,
    Mismatch,
    AlreadyFinished,
    Stale,
    RateLimited
};
DEBUG_ENUM(ReceiptEvent, Progress, Completed, IntegrityFailed, Mismatch, AlreadyFinished, Stale, RateLimited)

/// What one chunk led to.
struct ChunkReceipt {
    ReceiptEvent event = ReceiptEvent::Progress;
    /// With Completed: put it on the clipboard, then call finish().
    std::optional<std::string> text = std::nullopt;
    /// To be sent.
    std::optional<ClipboardChunkAck> ack = std::nullopt;
};

/// Puts the chunks of incoming texts together, one text at a time, the newest.
class ClipboardChunkReceiver {
 public:
    ChunkReceipt on_chunk(const ClipboardChunk& chunk, Instant now);
    /// The answer to a completed text, once the clipboard has taken or refused it. None when a newer text has
    /// come in the meantime.
    std::optional<ClipboardChunkAck> finish(std::uint32_t transfer_id, bool written, Instant now);
    /// Drops a text that has stayed incomplete for 30 seconds; true when there was one.
    bool expire(Instant now);

    /// True once this peer has sent a text in chunks.
    bool chunked_seen() const { return chunked_seen_; }

 private:
    struct Assembly {
        std::uint32_t transfer_id;
        std::uint16_t chunk_size;
        std::array<std::uint8_t, 32> sha256;
        Instant opened;
        std::string text;            ///< at its full length from the start
        std::vector<bool> received;  ///< by chunk
        std::size_t received_count = 0;
        std::optional<Instant> last_partial_ack = std::nullopt;

        bool fits(const ClipboardChunk& chunk) const;
    };
    struct FinalStatus {
        std::uint32_t transfer_id;
        ClipboardAckStatus status;
        Instant last_sent;
    };

    /// Opens a text for this chunk; gives the receipt of a chunk that may not open one.
    std::optional<ChunkReceipt> open(const ClipboardChunk& chunk, Instant now);
    bool is_stale(std::uint32_t transfer_id) const;
    bool take_token(Instant now);
    ChunkReceipt complete(Instant now);
    ChunkReceipt refuse(ReceiptEvent event, Instant now);
    ClipboardChunkAck final_answer(std::uint32_t transfer_id, ClipboardAckStatus status, Instant now);

    std::optional<Assembly> assembly_;
    std::optional<std::uint32_t> completed_;  ///< handed out, not finished yet
    std::optional<std::uint32_t> finished_;   ///< this transfer and all before it are over
    std::optional<FinalStatus> final_status_;
    unsigned tokens_ = 4;
    std::optional<Instant> last_refill_;
    std::optional<Instant> last_stale_notice_;
    bool chunked_seen_ = false;
};

}  // namespace quillomar::protocol

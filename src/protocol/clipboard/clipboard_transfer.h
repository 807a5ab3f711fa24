#pragma once

#include <deque>
#include <optional>

#include "base/clock.h"
#include "protocol/clipboard/clipboard.h"

namespace quillomar::protocol {

enum class ChunkSendOutcome { Delivered, Rejected, Stale, TimedOut };

/// Sends a text in chunks and repeats missing ones, until the receiver has the whole text or 30 seconds have
/// passed. Gives up earlier if 12 rounds in a row make no progress.
class ClipboardChunkSender {
 public:
    static std::expected<ClipboardChunkSender, ClipboardChunkError> create(std::uint32_t transfer_id,
                                                                           std::string text, Instant now);

    /// Returns the encoded chunks to send now, often none. Call it again at next_due().
    std::vector<Bytes> poll(Instant now);
    /// Returns the time of the next chunks, unless an acknowledgement arrives earlier.
    Instant next_due() const;
    void on_ack(const ClipboardChunkAck& ack, Instant now);

    std::uint32_t transfer_id() const { return transfer_id_; }
    std::size_t chunk_count() const { return acked_.size(); }
    /// std::nullopt while the transfer is in progress.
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
    std::deque<std::uint16_t> queue_;  ///< chunks to send in this round
    std::uint16_t end_of_round_ = 0;   ///< the last chunk of the round
    bool end_was_lost_ = false;        ///< the last chunk of a round wasn't acknowledged in time
    int round_ = 1;
    Instant created_;
    Instant next_batch_;
    std::optional<Instant> round_sent_;  ///< time at which the last chunk of this round was sent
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

/// The result of receiving a chunk.
struct ChunkReceipt {
    ReceiptEvent event = ReceiptEvent::Progress;
    /// Set for Completed. Write it to the clipboard, then call finish().
    std::optional<std::string> text = std::nullopt;
    /// The acknowledgement to send.
    std::optional<ClipboardChunkAck> ack = std::nullopt;
};

/// Assembles texts from chunks. Handles one text at a time, the newest one.
class ClipboardChunkReceiver {
 public:
    ChunkReceipt on_chunk(const ClipboardChunk& chunk, Instant now);
    /// Returns the answer for a completed text after it was written to the clipboard, or couldn't be. Returns
    /// std::nullopt if a newer text has arrived in the meantime.
    std::optional<ClipboardChunkAck> finish(std::uint32_t transfer_id, bool written, Instant now);
    /// Drops the current text if it has been incomplete for 30 seconds. Returns true if there was one.
    bool expire(Instant now);

    /// Returns true if this peer has ever sent a text in chunks.
    bool chunked_seen() const { return chunked_seen_; }

 private:
    struct Assembly {
        std::uint32_t transfer_id;
        std::uint16_t chunk_size;
        std::array<std::uint8_t, 32> sha256;
        Instant opened;
        std::string text;            ///< allocated at its full length
        std::vector<bool> received;  ///< one per chunk
        std::size_t received_count = 0;
        std::optional<Instant> last_partial_ack = std::nullopt;

        bool fits(const ClipboardChunk& chunk) const;
    };
    struct FinalStatus {
        std::uint32_t transfer_id;
        ClipboardAckStatus status;
        Instant last_sent;
    };

    /// Starts a new text with this chunk. Returns a receipt if the chunk must not start one.
    std::optional<ChunkReceipt> open(const ClipboardChunk& chunk, Instant now);
    bool is_stale(std::uint32_t transfer_id) const;
    bool take_token(Instant now);
    ChunkReceipt complete(Instant now);
    ChunkReceipt refuse(ReceiptEvent event, Instant now);
    ClipboardChunkAck final_answer(std::uint32_t transfer_id, ClipboardAckStatus status, Instant now);

    std::optional<Assembly> assembly_;
    std::optional<std::uint32_t> completed_;  ///< text that was returned, but isn't finished yet
    std::optional<std::uint32_t> finished_;   ///< this transfer and all earlier ones are finished
    std::optional<FinalStatus> final_status_;
    unsigned tokens_ = 4;
    std::optional<Instant> last_refill_;
    std::optional<Instant> last_stale_notice_;
    bool chunked_seen_ = false;
};

}  // namespace quillomar::protocol

#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <expected>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <variant>

#include "base/channel.h"
#include "base/rate_limits.h"
#include "client/link/outbound_arbiter.h"
#include "protocol/files/file_messages.h"
#include "protocol/files/file_progress.h"

namespace quillomar::client {

using FilePayload = std::variant<protocol::FileMessage, protocol::FileBlock>;
/// A message from the host, or an error if it can't be decoded.
using FileArrival = std::expected<FilePayload, transport::ConnectError>;
using FileArrivals = base::Channel<FileArrival>;

class FileTransferRegistration;

/// The file channel of a session. Distributes the host's messages to the transfers, and sends messages to the
/// host. Thread-safe.
class FileTransfers : public std::enable_shared_from_this<FileTransfers> {
 public:
    using Result = Outcome<transport::ConnectError>;

    /// A host that sends no message for `silence_timeout` during a transfer is considered lost.
    explicit FileTransfers(OutboundArbiter outbound, Duration silence_timeout = protocol::kFileSilence)
        : outbound_(std::move(outbound)), silence_timeout_(silence_timeout) {}

    /// Starts to collect the host's messages for this transfer.
    std::expected<FileTransferRegistration, transport::ConnectError> register_transfer(
        std::uint64_t transfer_id);
    /// Cancels the transfer and notifies the host. A thread that waits for a message of the transfer stops
    /// waiting.
    Result cancel_file_transfer(std::uint64_t transfer_id);

    // Sending doesn't block.
    Result send_file_message(const protocol::FileMessage& message) const;
    /// Drops the acknowledgement if the queue is full, because the next one includes it.
    Result send_file_ack(const protocol::FilePrefix& prefix, const protocol::FileBlockAck& ack) const;

    /// Number of files that the host sends at the same time. It reports this when the channel is opened.
    std::size_t concurrent_files() const { return concurrent_files_; }
    void on_open(const protocol::FileOpen& granted) {
        concurrent_files_ = std::clamp<std::size_t>(granted.jobs, 1, kMaxConcurrentFiles);
    }
    static constexpr std::size_t kMaxConcurrentFiles = 8;

    bool host_supports_repeated_requests() const;
    /// Returns true if the session has ended, or if the host has been silent for too long. Messages of all
    /// transfers count, because the host sends one file after the other on a busy network.
    bool host_is_lost() const;
    std::uint64_t dropped_payloads() const { return dropped_payloads_; }
    std::uint64_t unrouted_payloads() const { return unrouted_payloads_; }
    bool session_ended() const { return ended_; }

    // For the session's I/O loop.
    void on_host_capabilities(std::uint32_t capabilities) { host_capabilities_ = capabilities; }
    void on_payload(protocol::PayloadType type, ByteView payload);
    void end_session();

 private:
    friend class FileTransferRegistration;
    void remove(std::uint64_t transfer_id);

    const OutboundArbiter outbound_;
    const Duration silence_timeout_;
    std::atomic<std::uint32_t> host_capabilities_ = 0;
    std::atomic<std::size_t> concurrent_files_ = 1;
    std::atomic<Instant> last_received_at_ = Instant();
    std::atomic<std::uint64_t> dropped_payloads_ = 0;   ///< because the queue of their transfer was full
    std::atomic<std::uint64_t> unrouted_payloads_ = 0;  ///< for unknown transfers
    std::atomic<bool> ended_ = false;

    std::mutex transfers_lock_;
    std::map<std::uint64_t, std::shared_ptr<FileArrivals>> transfers_;  ///< by transfer id
};

/// Receives the host's messages for one transfer until it is destroyed. Not thread-safe.
class FileTransferRegistration {
 public:
    FileTransferRegistration(FileTransferRegistration&&) noexcept = default;
    ~FileTransferRegistration();

    std::uint64_t transfer_id() const { return transfer_id_; }

    /// Returns the host's next message. Blocks until the deadline. Returns std::nullopt if there was no
    /// message in time, or if the session has ended.
    std::expected<std::optional<FilePayload>, transport::ConnectError> receive_file_payload(
        Instant deadline) const;
    /// Like receive_file_payload(), but fails if there is no message.
    FileArrival receive_file_payload_by(Instant deadline) const;
    /// Returns the first answer to a request. Repeats the request until there is one.
    FileArrival receive_opening_answer(const protocol::FileMessage& request) const;

 private:
    friend class FileTransfers;
    FileTransferRegistration(std::shared_ptr<FileTransfers> transfers, std::uint64_t transfer_id,
                             std::shared_ptr<FileArrivals> arrivals)
        : transfers_(std::move(transfers)), transfer_id_(transfer_id), arrivals_(std::move(arrivals)) {}

    std::shared_ptr<FileTransfers> transfers_;  // nullptr if moved from
    std::uint64_t transfer_id_;
    std::shared_ptr<FileArrivals> arrivals_;
};

/// Intervals at which messages are repeated while the host doesn't answer.
constexpr base::Backoff kFileRepeat{.first = 500ms, .max = 4s};

}  // namespace quillomar::client

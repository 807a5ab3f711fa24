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

namespace quillomar::client {

using FilePayload = std::variant<protocol::FileMessage, protocol::FileBlock>;
/// What the host says to a transfer; an error stands for a message that can't be read.
using FileArrival = std::expected<FilePayload, transport::ConnectError>;
using FileArrivals = base::Channel<FileArrival>;

class FileTransferRegistration;

/// The file channel of a session: hands each message of the host to the transfer that waits for it, and takes
/// the client's own to the host. Any thread may call it.
class FileTransfers : public std::enable_shared_from_this<FileTransfers> {
 public:
    using Result = Outcome<transport::ConnectError>;

    explicit FileTransfers(OutboundArbiter outbound) : outbound_(std::move(outbound)) {}

    /// What the host says to this transfer is kept for its registration from now on.
    std::expected<FileTransferRegistration, transport::ConnectError> register_transfer(
        std::uint64_t transfer_id);
    /// Ends the wait of the transfer's registration, and tells the host.
    Result cancel_file_transfer(std::uint64_t transfer_id);

    // Neither waits for the network.
    Result send_file_message(const protocol::FileMessage& message) const;
    /// A full queue drops the answer: the next one says the same.
    Result send_file_ack(const protocol::FilePrefix& prefix, const protocol::FileBlockAck& ack) const;

    /// How many files the host sends at a time. It says so when the channel is opened.
    std::size_t files_at_a_time() const { return files_at_a_time_; }
    void on_open(const protocol::FileOpen& granted) {
        files_at_a_time_ = std::clamp<std::size_t>(granted.jobs, 1, kMostFilesAtATime);
    }
    static constexpr std::size_t kMostFilesAtATime = 8;

    /// Whether the host answers a file request that comes twice.
    bool host_takes_repeated_requests() const;
    /// When the host last said anything to any transfer. On a full road it sends one file after the other.
    Instant last_heard_at() const { return last_heard_at_; }
    std::uint64_t dropped_payloads() const { return dropped_payloads_; }
    std::uint64_t unrouted_payloads() const { return unrouted_payloads_; }
    bool session_ended() const { return ended_; }

    // The I/O loop passes on what comes from the host, and the end of the session.
    void on_host_capabilities(std::uint32_t capabilities) { host_capabilities_ = capabilities; }
    void on_payload(protocol::PayloadType type, ByteView payload);
    void end_session();

 private:
    friend class FileTransferRegistration;
    void remove(std::uint64_t transfer_id);

    const OutboundArbiter outbound_;
    std::atomic<std::uint32_t> host_capabilities_ = 0;
    std::atomic<std::size_t> files_at_a_time_ = 1;
    std::atomic<Instant> last_heard_at_ = Instant();
    std::atomic<std::uint64_t> dropped_payloads_ = 0;   ///< a transfer's queue was full
    std::atomic<std::uint64_t> unrouted_payloads_ = 0;  ///< nobody waited for them
    std::atomic<bool> ended_ = false;

    std::mutex transfers_lock_;
    std::map<std::uint64_t, std::shared_ptr<FileArrivals>> transfers_;  ///< by transfer id
};

/// A transfer's place in the session, until it goes. One thread at a time uses it.
class FileTransferRegistration {
 public:
    FileTransferRegistration(FileTransferRegistration&&) noexcept = default;
    ~FileTransferRegistration();

    std::uint64_t transfer_id() const { return transfer_id_; }

    /// The host's next message; nothing when none comes until the deadline, or the session ends.
    std::expected<std::optional<FilePayload>, transport::ConnectError> receive_file_payload(
        Instant deadline) const;
    /// The same, and silence is an error.
    FileArrival receive_file_payload_by(Instant deadline) const;
    /// The first answer to a request, which goes out again while the host is silent.
    FileArrival receive_opening_answer(const protocol::FileMessage& request) const;

 private:
    friend class FileTransfers;
    FileTransferRegistration(std::shared_ptr<FileTransfers> transfers, std::uint64_t transfer_id,
                             std::shared_ptr<FileArrivals> arrivals)
        : transfers_(std::move(transfers)), transfer_id_(transfer_id), arrivals_(std::move(arrivals)) {}

    std::shared_ptr<FileTransfers> transfers_;  // nothing once it was moved from
    std::uint64_t transfer_id_;
    std::shared_ptr<FileArrivals> arrivals_;
};

/// After how much silence it is told once more what it may have missed.
constexpr base::Backoff kFileRepeat{.first = 500ms, .most = 4s};

}  // namespace quillomar::client

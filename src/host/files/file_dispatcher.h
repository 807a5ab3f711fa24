#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <variant>

#include "host/files/file_access.h"
#include "host/files/inbound_transfer.h"
#include "host/files/outbound_transfer.h"

namespace quillomar::host {

/// Handles the messages of a controller's file channel, and sends the requested files. Controllers can
/// request to receive several files at the same time. The oldest transfer then gets all the bandwidth that it
/// can use, and the next one gets the rest. Requests that are refused are answered with a FileError. Not
/// thread-safe.
class FileDispatcher {
 public:
    /// Called on another thread when a digest has been computed. The owner passes the result to on_digest().
    using DigestDone = std::function<void(std::uint64_t job, FileDigestJob::Outcome)>;

    FileDispatcher(FileAccess access, bool reliable_path, DigestDone digest_done)
        : access_(std::move(access)), reliable_path_(reliable_path), digest_done_(std::move(digest_done)) {}

    /// `waited` is the time since the message was received. It doesn't count as network delay.
    void handle_message(const protocol::FileMessage& message, Instant now, Duration waited = {});
    void handle_inbound(protocol::FileBlock block, Instant now);
    void on_digest(std::uint64_t job, FileDigestJob::Outcome outcome, Instant now);
    /// Sends up to `allowance` bytes of new blocks, and ends transfers that have timed out.
    void pump(std::uint64_t allowance, Instant now);

    /// Discards all transfers, because the controller has connected again and doesn't know them.
    void restart();

    /// Returns true if pump() could send a block now.
    bool may_send() const;
    /// Returns true if pump() must be called even if no message arrives.
    bool busy() const { return !jobs_.empty(); }
    FileOutbox take_outbox() { return std::exchange(outbox_, {}); }

 private:
    // `request` is the message that started the transfer. The controller can repeat it.
    struct Hashing {
        protocol::FileMessage request;
        std::uint64_t number;
        std::uint64_t size;
        Instant started_at;
        FileDigestJob digest;
    };
    struct Sending {
        protocol::FileMessage request;
        OutboundTransfer transfer;
        Instant offered_at;
    };
    struct Receiving {
        protocol::FileMessage request;
        InboundTransfer transfer;
    };
    using Job = std::variant<Hashing, Sending, Receiving>;
    using Jobs = std::map<std::uint64_t, Job>;  // by transfer id
    using Result = Outcome<FileRefusal>;

    Result dispatch(const protocol::FileMessage& message, Instant now, Duration waited);
    Result on_open(const protocol::FileMessage& message);
    Result on_list(const protocol::FileMessage& message);
    Result on_read_request(const protocol::FileMessage& message, Instant now);
    Result on_write_decision(const protocol::FileMessage& message, Instant now);
    Result on_block_ack(const protocol::FileMessage& message, Instant now, Duration waited);
    Result on_write_offer(const protocol::FileMessage& message, Instant now);
    Result on_inbound_digest(const protocol::FileMessage& message, Instant now);
    Result on_inbound_done(const protocol::FileMessage& message, Instant now);

    /// Returns true if a request starts a new transfer. If the controller has repeated it, answers it again.
    std::expected<bool, FileRefusal> is_new(const protocol::FileMessage& request, Instant now);
    std::expected<const RootedDir*, FileRefusal> root_by_token(const std::string& token) const;
    /// Returns nullptr if there is no such transfer of this kind.
    template <typename Kind>
    Kind* find(std::uint64_t transfer_id);
    std::uint64_t queued_bytes() const;
    Result check_queue(std::uint64_t size) const;

    std::uint64_t send_due(std::uint64_t transfer_id, Sending& sending, std::uint64_t allowance, Instant now);
    void end(std::uint64_t transfer_id, Instant now);
    void refuse(std::uint64_t transfer_id, std::string_view reason);
    void reply(const protocol::FileMessage& message);
    void expire(Instant now);

    struct Ended {
        std::uint64_t transfer_id;
        Instant at;
        std::optional<protocol::FileMessage> last_message = {};
    };
    /// Sends the last message of an ended transfer again, because the controller has missed it. Returns false
    /// if the transfer is unknown.
    bool repeat_last_message(std::uint64_t transfer_id);

    const FileAccess access_;
    const bool reliable_path_;
    const DigestDone digest_done_;

    std::uint16_t max_jobs_ = 1;
    Jobs jobs_;
    std::uint64_t last_number_ = 0;  ///< number of the last digest job
    FileOutbox outbox_;
    std::deque<Ended> ended_;  ///< transfers that ended in the last minute, up to kMaxEnded
};

}  // namespace quillomar::host

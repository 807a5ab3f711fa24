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

/// Answers what a controller says on the file channel, and sends it the files that it asked for: one at a
/// time, or several to a controller that has said so. The oldest has the road, and the others what it leaves.
/// A request that is refused gets a FileError with the reason.
class FileDispatcher {
 public:
    /// The digest of the job with this number is ready, or failed. Called on other threads.
    using DigestDone = std::function<void(std::uint64_t job, FileDigestJob::Outcome)>;

    FileDispatcher(FileAccess access, bool reliable_road, DigestDone digest_done)
        : access_(std::move(access)), reliable_road_(reliable_road), digest_done_(std::move(digest_done)) {}

    void handle_message(const protocol::FileMessage& message, Instant now);
    void handle_inbound(protocol::FileBlock block, Instant now);
    void on_digest(std::uint64_t job, FileDigestJob::Outcome outcome, Instant now);
    /// Sends on, with at most so many bytes of new blocks, and gives up what has come to a halt.
    void pump(std::uint64_t allowance, Instant now);

    /// The controller has connected anew: it knows nothing of earlier transfers.
    void restart();

    /// Whether only pump()'s allowance holds back a file.
    bool may_send() const;
    /// Whether pump() will have something to do even if nothing comes.
    bool busy() const { return !jobs_.empty(); }
    FileOutbox take_outbox() { return std::exchange(outbox_, {}); }

 private:
    /// `request`: the message that began the transfer; it may come again.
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

    Result dispatch(const protocol::FileMessage& message, Instant now);
    Result on_open(const protocol::FileMessage& message);
    Result on_list(const protocol::FileMessage& message);
    Result on_read_request(const protocol::FileMessage& message, Instant now);
    Result on_write_decision(const protocol::FileMessage& message, Instant now);
    Result on_block_ack(const protocol::FileMessage& message, Instant now);
    Result on_write_offer(const protocol::FileMessage& message, Instant now);
    Result on_inbound_digest(const protocol::FileMessage& message, Instant now);
    Result on_inbound_done(const protocol::FileMessage& message, Instant now);

    /// Whether a request begins a new transfer; a known one is answered here.
    std::expected<bool, FileRefusal> is_new(const protocol::FileMessage& request, Instant now);
    std::expected<const RootedDir*, FileRefusal> root_by_token(const std::string& token) const;
    /// The running transfer with this id, when it is of this kind.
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
        std::optional<protocol::FileMessage> last_word = {};
    };
    /// A controller that still speaks of an ended transfer has missed its last word. False for one that isn't
    /// known.
    bool repeat_last_word(std::uint64_t transfer_id);

    const FileAccess access_;
    const bool reliable_road_;
    const DigestDone digest_done_;

    std::uint16_t most_jobs_ = 1;
    Jobs jobs_;
    std::uint64_t last_number_ = 0;  ///< of the digest jobs
    FileOutbox outbox_;
    std::deque<Ended> ended_;  ///< the transfers of the last minute, or the newest of them
};

}  // namespace quillomar::host

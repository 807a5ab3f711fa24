#include "client/files/file_pull.h"

#include <fmt/format.h>

#include <algorithm>
#include <thread>
#include <utility>

#include "base/words.h"
#include "client/files/file_channel_client.h"
#include "client/files/pull_destination.h"
#include "protocol/files/file_progress.h"
#include "protocol/files/file_refusals.h"
#include "protocol/files/file_reorder.h"

namespace quillomar::client {
namespace {

using protocol::FileBlock;
using protocol::FileMessage;
using protocol::FilePrefix;
using protocol::FileTransferState;
using protocol::PayloadType;
using transport::ConnectError;
using transport::connect_error::Io;
using transport::connect_error::Protocol;
using transport::connect_error::ProtocolDetail;

constexpr Duration kAskAgainAfter = 500ms;  ///< a host that has too much to do
constexpr std::size_t kBlocksPerAck = 32;   ///< so few that the host never runs out of what it may send
constexpr Duration kGather = 150us;         ///< in which more blocks may come before the host hears of them
constexpr std::string_view kAborted = "file transfer aborted by host";

class FilePull {
 public:
    FilePull(FileTransfers& transfers, const FileTransferRegistration& registration,
             const FilePullRequest& request, std::string name, base::PendingFile file,
             FilePullObserver& observer)
        : transfers_(transfers),
          registration_(registration),
          request_(request),
          name_(std::move(name)),
          file_(std::move(file)),
          observer_(observer) {}

    std::expected<PulledFile, ConnectError> run() {
        TRY_DO(check_cancelled());
        TRY_DO(ask_for_file());
        TRY_DO(preflight_destination_space(request_.folder, progress_.size));
        TRY_DO(report_progress());
        TRY_DO(send_decision());
        TRY_DO(receive_blocks());
        return PulledFile{request_.folder / name_, sha256_, progress_.size};
    }
    /// Else it keeps the transfer, until it gives it up itself.
    bool host_knows_the_end() const { return host_knows_the_end_; }

 private:
    using Result = Outcome<ConnectError>;

    FilePrefix prefix() const {
        return {.transfer_id = request_.transfer_id, .flags = FilePrefix::kWantsFlowControl};
    }

    Result ask_for_file() {
        const protocol::FileReadRequest wanted{request_.root, request_.path, name_, request_.expected_size};
        auto body = wanted.encode_body();
        if (!body) return fail(Protocol{"file read request encode failed"});
        const FileMessage question{PayloadType::FileReadRequest, prefix(), *std::move(body)};
        while (true) {
            TRY_DO(transfers_.send_file_message(question));
            TRY(FilePayload payload,
                transfers_.host_takes_repeated_requests()
                    ? registration_.receive_opening_answer(question)
                    : registration_.receive_file_payload_by(base::monotonic_now() + protocol::kFileSilence));
            auto* answer = std::get_if<FileMessage>(&payload);
            if (answer == nullptr) return fail(Protocol{"expected file digest"});
            if (!is_refusal(*answer)) return take_digest(std::move(*answer));
            if (!protocol::is_passing_refusal(text_of(answer->body))) {
                host_knows_the_end_ = true;
                return fail(file_message_error(kAborted, answer->body));
            }
            TRY_DO(registration_.receive_file_payload(base::monotonic_now() + kAskAgainAfter));
            TRY_DO(check_cancelled());
        }
    }

    Result take_digest(FileMessage answer) {
        if (answer.payload_type != PayloadType::FileDigest) return fail(Protocol{"expected file digest"});
        auto digest = protocol::FileDigest::decode_body(answer.body);
        if (!digest) return fail(Protocol{"file digest decode failed"});
        if (digest->digest_kind != protocol::kFileDigestSha256 || digest->digest.size() != sha256_.size()) {
            return fail(Protocol{"unsupported file digest"});
        }
        announced_ = std::move(answer.body);
        announced_digest_ = std::move(digest->digest);
        progress_.size = digest->file_size;
        resends_ = (answer.prefix.flags & FilePrefix::kHasFlowControl) != 0;
        return {};
    }

    Result send_decision() const {
        auto body = protocol::FileWriteDecision{.name = name_}.encode_body();
        if (!body) return fail(Protocol{"file decision encode failed"});
        return transfers_.send_file_message({PayloadType::FileWriteDecision, prefix(), *std::move(body)});
    }
    /// Before the first block it counts down from 0, as the host expects.
    Result send_ack() const {
        return transfers_.send_file_ack(prefix(), {progress_.blocks - 1, progress_.bytes});
    }

    /// Takes in what the host sends until its FileDone.
    Result receive_blocks() {
        std::uint32_t silences = 1;
        while (progress_.state != FileTransferState::Done) {
            const Instant repeat_at = base::monotonic_now() + kFileRepeat.after(silences);
            TRY(auto payload, registration_.receive_file_payload(repeat_at));
            if (payload) {
                TRY_DO(take_all(*std::move(payload)));
                silences = 1;
                continue;
            }
            const Duration silence = base::monotonic_now() - transfers_.last_heard_at();
            if (transfers_.session_ended() || silence >= protocol::kFileSilence) {
                return fail(Protocol{"file payload timeout"});
            }
            TRY_DO(repeat_last_word());
            ++silences;
        }
        return {};
    }

    bool all_there() const { return progress_.bytes == progress_.size; }
    /// While the host is silent, it may have missed what was last said to it, or this the end of the file.
    Result repeat_last_word() const {
        if (progress_.blocks == 0) TRY_DO(send_decision());
        return resends_ && (progress_.blocks > 0 || all_there()) ? send_ack() : Result{};
    }

    /// Takes what has come behind it too: the disk and the host are told of all of it at once.
    Result take_all(FilePayload first) {
        std::optional<FilePayload> payload(std::move(first));
        bool gathered = false;
        for (std::size_t taken = 1; payload; ++taken) {
            TRY_DO(take(*std::move(payload)));
            if (taken == kBlocksPerAck || progress_.state == FileTransferState::Done) break;
            TRY(payload, registration_.receive_file_payload(Instant()));
            if (payload || all_there() || std::exchange(gathered, true)) continue;
            std::this_thread::sleep_for(kGather);
            TRY(payload, registration_.receive_file_payload(Instant()));
        }
        return settle();
    }

    Result take(FilePayload payload) {
        if (auto* block = std::get_if<FileBlock>(&payload)) return take_block(std::move(*block));
        const auto& message = std::get<FileMessage>(payload);
        if (is_refusal(message)) return take_abort(message);
        if (message.payload_type == PayloadType::FileDone) return take_done(message);
        if (message.payload_type == PayloadType::FileDigest && message.body == announced_) {
            return progress_.blocks == 0 ? send_decision() : Result{};
        }
        return fail(Protocol{"unexpected file payload"});
    }

    Result take_abort(const FileMessage& message) {
        host_knows_the_end_ = true;
        if (message.payload_type == PayloadType::FileCancel || message.body.empty()) {
            return fail(Protocol{kAborted});
        }
        return fail(ProtocolDetail{fmt::format("{}: {}", kAborted, base::printable(text_of(message.body)))});
    }

    Result take_block(FileBlock block) {
        TRY_DO(put_in_order(std::move(block)));
        for (const FileBlock& one : in_order_) {
            unwritten_.insert(unwritten_.end(), one.data.begin(), one.data.end());
        }
        if (!in_order_.empty()) return {};
        // By hearing the same thing again and again the host learns that a block is missing.
        TRY_DO(settle());
        return send_ack();
    }

    /// Acknowledges what has come and writes it, while the host sends on.
    Result settle() {
        if (unwritten_.empty()) return {};
        TRY_DO(send_ack());
        if (auto written = base::write_all(file_.file(), unwritten_); !written) {
            return fail(Io{written.error()});
        }
        hasher_.update(unwritten_);
        unwritten_.clear();
        return report_progress();
    }

    /// Leaves in `in_order_` what can be written now.
    Result put_in_order(FileBlock block) {
        if (resends_) {
            auto fate = reorder_.accept(progress_, std::move(block), in_order_);
            return fate ? Result{} : fail(block_violation(fate.error()));
        }
        in_order_.clear();
        if (auto taken = progress_.take(block); !taken) return fail(block_violation(taken.error()));
        in_order_.push_back(std::move(block));
        return {};
    }

    ConnectError block_violation(const protocol::FilePayloadError& error) const {
        std::string text = "file block state violation: " + base::debug(error);
        if (!resends_) {
            text += fmt::format(
                " (host without file flow control does not resend blocks; inbound file queue drops this "
                "session: {})",
                transfers_.dropped_payloads());
        }
        return ProtocolDetail{std::move(text)};
    }

    Result take_done(const FileMessage& message) {
        const auto done = protocol::FileDone::decode_body(message.body);
        if (!done) return fail(Protocol{"file done decode failed"});
        if (auto finished = progress_.finish(done->final_size); !finished) {
            return fail(
                ProtocolDetail{fmt::format("file done state violation: {} (received {} of {} bytes)",
                                           base::debug(finished.error()), progress_.bytes, progress_.size)});
        }
        TRY_DO(settle());
        host_knows_the_end_ = true;
        sha256_ = hasher_.finish();
        const bool right = std::ranges::equal(sha256_, announced_digest_) &&
                           done->digest_kind == protocol::kFileDigestSha256 &&
                           done->digest == announced_digest_;
        if (!right) return fail(Protocol{"file final digest mismatch"});
        auto published = base::flush_to_disk(file_.file());
        if (published) published = file_.publish_new_anywhere();
        return published ? Result{} : fail(Io{published.error()});
    }

    Result report_progress() {
        observer_.on_progress(progress_.bytes, progress_.size);
        return check_cancelled();
    }
    Result check_cancelled() {
        return observer_.is_cancelled() ? fail(Protocol{"file transfer cancelled"}) : Result{};
    }

    FileTransfers& transfers_;
    const FileTransferRegistration& registration_;
    const FilePullRequest& request_;
    const std::string name_;
    base::PendingFile file_;
    FilePullObserver& observer_;

    Bytes announced_;  ///< the body of the host's FileDigest
    Bytes announced_digest_;
    bool resends_ = false;  ///< the host sends blocks again that got lost
    bool host_knows_the_end_ = false;

    protocol::FileProgress progress_;
    protocol::FileReorderBuffer reorder_;
    std::vector<FileBlock> in_order_;
    Bytes unwritten_;
    crypto::Sha256 hasher_;
    crypto::Hash sha256_{};
};

}  // namespace

std::expected<PulledFile, ConnectError> pull_file_to_directory_observed(FileTransfers& transfers,
                                                                        const FilePullRequest& request,
                                                                        FilePullObserver& observer) {
    TRY(const FileTransferRegistration registration, transfers.register_transfer(request.transfer_id));
    TRY(std::string name, sanitize_pull_basename(request.name));
    TRY(base::PendingFile file, create_partial_file(request.folder, name));
    FilePull pull(transfers, registration, request, std::move(name), std::move(file), observer);
    auto pulled = pull.run();
    if (!pulled && !pull.host_knows_the_end()) (void)transfers.cancel_file_transfer(request.transfer_id);
    return pulled;
}

}  // namespace quillomar::client

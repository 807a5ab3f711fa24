#include "client/files/file_pull.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <thread>
#include <utility>

#include "base/strings.h"
#include "base/system_call.h"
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

constexpr Duration kRequestInterval = 500ms;  ///< if the host is busy
constexpr std::size_t kBlocksPerAck = 32;     ///< few enough that the host never has to wait for one
constexpr Duration kGather = 150us;           ///< time to wait for more blocks before an acknowledgement
constexpr std::size_t kReadBytes = 256 * 1024;
constexpr Duration kRequestLifetime = protocol::kFileSilence / 3;
constexpr std::string_view kAborted = "file transfer aborted by host";

class FilePull {
 public:
    FilePull(FileTransfers& transfers, const FileTransferRegistration& registration,
             const FilePullRequest& request, std::string name, FilePullObserver& observer)
        : transfers_(transfers),
          registration_(registration),
          request_(request),
          name_(std::move(name)),
          observer_(observer) {}

    std::expected<PulledFile, ConnectError> run() {
        TRY_DO(check_cancelled());
        TRY_DO(request_file());
        TRY_DO(open_partial());
        TRY_DO(preflight_destination_space(request_.folder, progress_.size - progress_.bytes));
        TRY_DO(report_progress());
        TRY_DO(send_decision());
        TRY_DO(receive_blocks());
        return PulledFile{request_.folder / name_, sha256_, progress_.size};
    }
    /// Returns true if the host doesn't know yet that the transfer has ended.
    bool must_notify_host() const { return must_notify_host_; }
    /// Leaves the partial file to the next download of the same file.
    void keep_partial() {
        if (partial_ && partial_->can_be_continued && progress_.bytes > 0) partial_->file.keep();
    }

 private:
    using Result = Outcome<ConnectError>;

    FilePrefix prefix() const {
        return {.transfer_id = request_.transfer_id, .flags = FilePrefix::kWantsFlowControl};
    }

    Result request_file() {
        const protocol::FileReadRequest request{request_.root, request_.path, name_, request_.expected_size};
        auto body = request.encode_body();
        if (!body) return fail(Protocol{"file read request encode failed"});
        sent_request_ = {PayloadType::FileReadRequest, prefix(), *std::move(body)};
        while (true) {
            TRY_DO(transfers_.send_file_message(sent_request_));
            TRY(FilePayload payload,
                transfers_.host_supports_repeated_requests()
                    ? registration_.receive_opening_answer(sent_request_)
                    : registration_.receive_file_payload_by(base::monotonic_now() + protocol::kFileSilence));
            auto* answer = std::get_if<FileMessage>(&payload);
            if (answer == nullptr) return fail(Protocol{"expected file digest"});
            if (!is_refusal(*answer)) return take_digest(std::move(*answer));
            if (!protocol::is_passing_refusal(text_of(answer->body))) {
                must_notify_host_ = false;
                return fail(file_message_error(kAborted, answer->body));
            }
            TRY_DO(registration_.receive_file_payload(base::monotonic_now() + kRequestInterval));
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
        std::ranges::copy(digest->digest, sha256_.begin());
        progress_.size = digest->file_size;
        resends_ = (answer.prefix.flags & FilePrefix::kHasFlowControl) != 0;
        return {};
    }

    /// Reads what an interrupted download has left of the file, because the digest covers it, too. On a slow
    /// disk, this can take so long that the request must be repeated, because the host would end the transfer
    /// otherwise.
    Result open_partial() {
        auto opened = open_partial_file(request_.folder, name_, sha256_, progress_.size);
        if (!opened) return fail(Io{opened.error()});
        partial_.emplace(*std::move(opened));
        Bytes piece(std::min<std::uint64_t>(partial_->bytes, kReadBytes));
        Instant repeat_at = base::monotonic_now() + kRequestLifetime;
        while (progress_.bytes < partial_->bytes) {
            const auto count = base::retry_interrupted(
                [&] { return ::read(partial_->file.file().get(), piece.data(), piece.size()); });
            if (!count) return fail(Io{count.error()});
            if (*count == 0) break;
            hasher_.update(ByteView(piece).first(*count));
            progress_.bytes += *count;
            TRY_DO(check_cancelled());
            if (base::monotonic_now() < repeat_at || !transfers_.host_supports_repeated_requests()) continue;
            TRY_DO(transfers_.send_file_message(sent_request_));
            repeat_at = base::monotonic_now() + kRequestLifetime;
        }
        start_offset_ = progress_.bytes;
        return {};
    }

    Result send_decision() const {
        auto body = protocol::FileWriteDecision{.offset = start_offset_, .name = name_}.encode_body();
        if (!body) return fail(Protocol{"file decision encode failed"});
        return transfers_.send_file_message({PayloadType::FileWriteDecision, prefix(), *std::move(body)});
    }
    /// Before the first block, the index wraps around to the largest number, as the host expects.
    Result send_ack() const {
        return transfers_.send_file_ack(prefix(), {progress_.blocks - 1, progress_.bytes});
    }

    /// Receives the file, up to the host's FileDone.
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
            if (transfers_.host_is_lost()) return fail(Protocol{"file payload timeout"});
            TRY_DO(resend_last_message());
            ++silences;
        }
        return {};
    }

    bool all_there() const { return progress_.bytes == progress_.size; }
    /// Sends the last message again, because it or the host's answer may have been lost.
    Result resend_last_message() const {
        if (progress_.blocks == 0) TRY_DO(send_decision());
        return resends_ && (progress_.blocks > 0 || all_there()) ? send_ack() : Result{};
    }

    /// Handles all messages that have arrived, and then writes and acknowledges their blocks together.
    Result take_all(FilePayload first) {
        std::optional<FilePayload> payload(std::move(first));
        bool gathered = false;
        for (std::size_t taken = 1; payload; ++taken) {
            TRY_DO(on_payload(*std::move(payload)));
            if (taken == kBlocksPerAck || progress_.state == FileTransferState::Done) break;
            TRY(payload, registration_.receive_file_payload(Instant()));
            if (payload || all_there() || std::exchange(gathered, true)) continue;
            std::this_thread::sleep_for(kGather);
            TRY(payload, registration_.receive_file_payload(Instant()));
        }
        return settle();
    }

    Result on_payload(FilePayload payload) {
        if (auto* block = std::get_if<FileBlock>(&payload)) return on_block(std::move(*block));
        const auto& message = std::get<FileMessage>(payload);
        if (is_refusal(message)) return on_abort(message);
        if (message.payload_type == PayloadType::FileDone) return on_done(message);
        if (message.payload_type == PayloadType::FileDigest && message.body == announced_) {
            return progress_.blocks == 0 ? send_decision() : Result{};
        }
        return fail(Protocol{"unexpected file payload"});
    }

    Result on_abort(const FileMessage& message) {
        must_notify_host_ = false;
        if (message.payload_type == PayloadType::FileCancel || message.body.empty()) {
            return fail(Protocol{kAborted});
        }
        return fail(ProtocolDetail{fmt::format("{}: {}", kAborted, base::printable(text_of(message.body)))});
    }

    Result on_block(FileBlock block) {
        TRY_DO(reorder(std::move(block)));
        for (const FileBlock& one : in_order_) {
            unwritten_.insert(unwritten_.end(), one.data.begin(), one.data.end());
        }
        if (!in_order_.empty()) return {};
        // Repeated acknowledgements show the host that a block is missing.
        TRY_DO(settle());
        return send_ack();
    }

    /// Acknowledges the received blocks and writes them to the disk. The host continues to send in the
    /// meantime.
    Result settle() {
        if (unwritten_.empty()) return {};
        TRY_DO(send_ack());
        if (auto written = base::write_all(partial_->file.file(), unwritten_); !written) {
            return fail(Io{written.error()});
        }
        hasher_.update(unwritten_);
        unwritten_.clear();
        return report_progress();
    }

    /// Fills `in_order_` with the blocks that can be written now.
    Result reorder(FileBlock block) {
        if (resends_) {
            auto result = reorder_.accept(progress_, std::move(block), in_order_);
            return result ? Result{} : fail(block_violation(result.error()));
        }
        in_order_.clear();
        if (auto taken = progress_.add(block); !taken) return fail(block_violation(taken.error()));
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

    Result on_done(const FileMessage& message) {
        const auto done = protocol::FileDone::decode_body(message.body);
        if (!done) return fail(Protocol{"file done decode failed"});
        if (auto finished = progress_.finish(done->final_size); !finished) {
            return fail(
                ProtocolDetail{fmt::format("file done state violation: {} (received {} of {} bytes)",
                                           base::debug(finished.error()), progress_.bytes, progress_.size)});
        }
        TRY_DO(settle());
        must_notify_host_ = false;
        const bool right = hasher_.finish() == sha256_ && done->digest_kind == protocol::kFileDigestSha256 &&
                           std::ranges::equal(done->digest, sha256_);
        if (!right) return fail(Protocol{"file final digest mismatch"});
        const auto completed = complete_partial_file(*partial_);
        return completed ? Result{} : fail(Io{completed.error()});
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
    FilePullObserver& observer_;

    FileMessage sent_request_;  ///< the FileReadRequest
    Bytes announced_;           ///< the body of the host's FileDigest
    crypto::Hash sha256_{};     ///< hash of the whole file, from the host's FileDigest
    std::optional<PartialFile> partial_;
    std::uint64_t start_offset_ = 0;
    bool resends_ = false;  ///< the host sends lost blocks again
    bool must_notify_host_ = true;

    protocol::FileProgress progress_;
    protocol::FileReorderBuffer reorder_;
    std::vector<FileBlock> in_order_;
    Bytes unwritten_;
    crypto::Sha256 hasher_;
};

}  // namespace

std::expected<PulledFile, ConnectError> pull_file_to_directory_observed(FileTransfers& transfers,
                                                                        const FilePullRequest& request,
                                                                        FilePullObserver& observer) {
    TRY(const FileTransferRegistration registration, transfers.register_transfer(request.transfer_id));
    TRY(std::string name, sanitize_pull_basename(request.name));
    TRY_DO(prepare_destination(request.folder, name));
    FilePull pull(transfers, registration, request, std::move(name), observer);
    auto pulled = pull.run();
    if (pulled || !pull.must_notify_host()) return pulled;
    const bool host_is_lost = transfers.host_is_lost();
    const bool reported = transfers.cancel_file_transfer(request.transfer_id).has_value();
    if ((host_is_lost || !reported) && !observer.is_cancelled()) pull.keep_partial();
    return pulled;
}

}  // namespace quillomar::client

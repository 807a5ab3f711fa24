#include "host/files/file_dispatcher.h"

#include <fmt/format.h>

#include <algorithm>

#include "host/files/directory_listing.h"
#include "host/files/file_names.h"
#include "protocol/files/file_refusals.h"

namespace quillomar::host {
namespace {

using protocol::FileMessage;
using protocol::FileOpen;
using protocol::FilePrefix;
using protocol::PayloadType;

constexpr std::uint64_t kMaxFileBytes = std::uint64_t{1} << 30;
constexpr std::uint64_t kMaxQueuedBytes = kMaxFileBytes;
constexpr std::uint16_t kMaxJobs = 8;  // the number of parallel digest threads

constexpr Duration kDigestTimeout = 25s;
constexpr Duration kEndedLifetime = 60s;
constexpr std::size_t kMaxEnded = 4096;

Outcome<FileRefusal> refused(std::string text, std::string_view code = {}) {
    return fail(FileRefusal{std::move(text), code});
}

template <typename Body>
std::expected<Body, FileRefusal> decode(const FileMessage& message, std::string_view what) {
    auto body = Body::decode_body(message.body);
    if (!body) return fail(FileRefusal{fmt::format("decode {}: {}", what, base::debug(body.error()))});
    return *std::move(body);
}

}  // namespace

void FileDispatcher::handle_message(const FileMessage& message, Instant now, Duration waited) {
    expire(now);
    const auto handled = dispatch(message, now, waited);
    if (handled) return;
    fmt::print(stderr, "    [file] dispatcher rejected payload: {}\n", handled.error().text);
    refuse(message.prefix.transfer_id, handled.error().text_for_controller());
}

FileDispatcher::Result FileDispatcher::dispatch(const FileMessage& message, Instant now, Duration waited) {
    switch (message.payload_type) {
        case PayloadType::FileOpen: return on_open(message);
        case PayloadType::FileListDir: return on_list(message);
        case PayloadType::FileReadRequest: return on_read_request(message, now);
        case PayloadType::FileWriteDecision: return on_write_decision(message, now);
        case PayloadType::FileBlockAck: return on_block_ack(message, now, waited);
        case PayloadType::FileWriteOffer: return on_write_offer(message, now);
        case PayloadType::FileDigest: return on_inbound_digest(message, now);
        case PayloadType::FileDone: return on_inbound_done(message, now);
        case PayloadType::FileCancel:
        case PayloadType::FileError:
            if (jobs_.contains(message.prefix.transfer_id)) end(message.prefix.transfer_id, now);
            return {};
        default: return refused("unsupported host file message");
    }
}

FileDispatcher::Result FileDispatcher::on_open(const FileMessage& message) {
    TRY(const FileOpen request, decode<FileOpen>(message, "file open"));
    std::uint8_t granted = 0;
    if (access_.root) granted |= FileOpen::kRead | FileOpen::kList;
    if (access_.may_write()) granted |= FileOpen::kWrite;
    max_jobs_ = std::clamp<std::uint16_t>(request.jobs, 1, kMaxJobs);
    const FileOpen answer{.capabilities = static_cast<std::uint8_t>(request.capabilities & granted),
                          .jobs = max_jobs_,
                          .file_bytes = kMaxFileBytes,
                          .queued_bytes = kMaxQueuedBytes};
    reply({PayloadType::FileOpenAck, message.prefix, answer.encode_body()});
    return {};
}

FileDispatcher::Result FileDispatcher::on_list(const FileMessage& message) {
    TRY(const auto request, decode<protocol::FileListDir>(message, "list dir"));
    TRY(const RootedDir* root, root_by_token(request.root));
    TRY(const auto page, list_directory(*root, request));
    auto body = page.encode_body();
    if (!body) return refused("encode list result: " + base::debug(body.error()));
    reply({PayloadType::FileListDirResult, message.prefix, *std::move(body)});
    return {};
}

std::expected<const RootedDir*, FileRefusal> FileDispatcher::root_by_token(const std::string& token) const {
    if (!access_.root) return fail(FileRefusal{"unknown file root", kPermissionDenied});
    if (token != access_.token) return fail(FileRefusal{"unknown file root"});
    return access_.root.get();
}

template <typename Kind>
Kind* FileDispatcher::find(std::uint64_t transfer_id) {
    const auto job = jobs_.find(transfer_id);
    return job == jobs_.end() ? nullptr : std::get_if<Kind>(&job->second);
}

std::uint64_t FileDispatcher::queued_bytes() const {
    struct Size {
        std::uint64_t operator()(const Hashing& job) const { return job.size; }
        std::uint64_t operator()(const Sending& job) const { return job.transfer.size(); }
        std::uint64_t operator()(const Receiving& job) const { return job.transfer.offer().size; }
    };
    std::uint64_t bytes = 0;
    for (const auto& [id, job] : jobs_) bytes += std::visit(Size{}, job);
    return bytes;
}

std::expected<bool, FileRefusal> FileDispatcher::is_new(const FileMessage& request, Instant now) {
    const std::uint64_t id = request.prefix.transfer_id;
    if (const auto running = jobs_.find(id); running != jobs_.end()) {
        if (std::visit([](const auto& job) { return job.request; }, running->second) != request)
            return fail(FileRefusal{"duplicate file transfer id"});
        // The controller may have missed the answer.
        auto* sending = std::get_if<Sending>(&running->second);
        if (sending && !sending->transfer.accepted()) {
            sending->offered_at = now;
            reply(sending->transfer.offer());
        }
        return false;
    }
    if (repeat_last_message(id)) return false;
    if (jobs_.size() >= max_jobs_) return fail(FileRefusal{std::string(protocol::kFileJobLimitReached)});
    return true;
}

FileDispatcher::Result FileDispatcher::check_queue(std::uint64_t size) const {
    if (queued_bytes() + size <= kMaxQueuedBytes) return {};
    return refused("file queue byte limit reached", "quota");
}

FileDispatcher::Result FileDispatcher::on_read_request(const FileMessage& message, Instant now) {
    TRY(const bool is_new_transfer, is_new(message, now));
    if (!is_new_transfer) return {};
    TRY(const auto request, decode<protocol::FileReadRequest>(message, "read"));
    if (auto valid = validate_file_name(request.name); !valid) {
        return fail(refusal("unsafe destination basename", valid.error()));
    }
    TRY(const RootedDir* root, root_by_token(request.root));
    auto file = root->open_read(request.path);
    if (!file) return fail(refusal("open read file", file.error()));
    if (file->size > kMaxFileBytes) {
        return fail(refusal("file limit", file_dispatch_error::TooLarge{}));
    }
    const std::uint64_t size = file->size;
    TRY_DO(check_queue(size));
    const std::uint64_t number = ++last_number_;
    auto done = [number, done = digest_done_](FileDigestJob::Outcome outcome) {
        done(number, std::move(outcome));
    };
    TRY(FileDigestJob digest, FileDigestJob::start(*std::move(file), std::move(done)));
    jobs_.emplace(message.prefix.transfer_id, Hashing{message, number, size, now, std::move(digest)});
    return {};
}

void FileDispatcher::on_digest(std::uint64_t number, FileDigestJob::Outcome outcome, Instant now) {
    const auto at = std::ranges::find_if(jobs_, [&](const auto& job) {
        const auto* hashing = std::get_if<Hashing>(&job.second);
        return hashing && hashing->number == number;
    });
    if (at == jobs_.end()) return;  // it was cancelled
    auto& [id, job] = *at;
    if (!outcome) {
        fmt::print(stderr, "    [file] transfer {} not opened: {}\n", id, outcome.error());
        const std::uint64_t ended = id;
        end(ended, now);
        return refuse(ended, outcome.error());
    }
    const FileMessage request = std::move(std::get<Hashing>(job).request);
    const auto& sending = job.emplace<Sending>(
        request, OutboundTransfer(request.prefix, *std::move(outcome), reliable_path_), now);
    reply(sending.transfer.offer());
}

FileDispatcher::Result FileDispatcher::on_write_decision(const FileMessage& message, Instant now) {
    TRY(const auto answer, decode<protocol::FileWriteDecision>(message, "write decision"));
    const std::uint64_t id = message.prefix.transfer_id;
    auto* sending = find<Sending>(id);
    if (answer.decision != protocol::FileWriteDecision::kAccept) {
        if (sending || find<Hashing>(id)) end(id, now);
        return {};
    }
    if (sending) return sending->transfer.accept(answer.offset);
    return repeat_last_message(id) ? Result{} : refused("unknown file transfer");
}

FileDispatcher::Result FileDispatcher::on_block_ack(const FileMessage& message, Instant now,
                                                    Duration waited) {
    TRY(const auto ack, decode<protocol::FileBlockAck>(message, "block ack"));
    if (auto* sending = find<Sending>(message.prefix.transfer_id)) {
        sending->transfer.on_ack(ack, now, waited);
    } else {
        repeat_last_message(message.prefix.transfer_id);
    }
    return {};
}

FileDispatcher::Result FileDispatcher::on_write_offer(const FileMessage& message, Instant now) {
    if (!access_.write_allowed) return refused(std::string(kPermissionDenied));
    if (!access_.inbound_accept) return refused("inbound_write_not_confirmed", kPermissionDenied);
    TRY(const bool is_new_transfer, is_new(message, now));
    if (!is_new_transfer) return {};
    TRY(auto offer, decode<protocol::FileReadRequest>(message, "write offer"));
    if (auto valid = validate_file_name(offer.name); !valid) {
        return fail(refusal("unsafe source basename", valid.error()));
    }
    TRY(const RootedDir* root, root_by_token(offer.root));
    if (!root->writable()) return refused("file root is not writable", kPermissionDenied);
    if (offer.size > kMaxFileBytes) {
        return fail(refusal("file limit", file_dispatch_error::TooLarge{}));
    }
    TRY_DO(check_queue(offer.size));
    jobs_.emplace(message.prefix.transfer_id,
                  Receiving{message, InboundTransfer(message.prefix, std::move(offer), now)});
    return {};
}

FileDispatcher::Result FileDispatcher::on_inbound_digest(const FileMessage& message, Instant now) {
    TRY(const auto digest, decode<protocol::FileDigest>(message, "inbound digest"));
    auto* receiving = find<Receiving>(message.prefix.transfer_id);
    if (!receiving) return refused("unknown inbound file transfer");
    TRY(const RootedDir* root, root_by_token(receiving->transfer.offer().root));
    auto decision = receiving->transfer.on_digest(message.prefix, digest, *root, now);
    if (!decision) {
        end(message.prefix.transfer_id, now);
        return fail(std::move(decision).error());
    }
    reply(*decision);
    return {};
}

void FileDispatcher::handle_inbound(protocol::FileBlock block, Instant now) {
    expire(now);
    const FilePrefix prefix = block.prefix;
    auto* receiving = find<Receiving>(prefix.transfer_id);
    auto ack = receiving ? receiving->transfer.on_block(std::move(block), now)
                         : fail(FileRefusal{"unknown inbound file transfer"});
    if (ack) return reply({PayloadType::FileBlockAck, prefix, ack->encode_body()});
    fmt::print(stderr, "    [file] dispatcher rejected inbound block: {}\n", ack.error().text);
    if (receiving) end(prefix.transfer_id, now);
    refuse(prefix.transfer_id, ack.error().text_for_controller());
}

FileDispatcher::Result FileDispatcher::on_inbound_done(const FileMessage& message, Instant now) {
    TRY(const auto done, decode<protocol::FileDone>(message, "inbound done"));
    auto* receiving = find<Receiving>(message.prefix.transfer_id);
    if (!receiving) {
        const bool known = repeat_last_message(message.prefix.transfer_id);
        return known ? Result{} : refused("unknown inbound file transfer");
    }
    auto confirmed = receiving->transfer.on_done(done);
    end(message.prefix.transfer_id, now);
    if (!confirmed) return fail(std::move(confirmed).error());
    reply({PayloadType::FileDone, message.prefix, confirmed->encode_body().value()});
    return {};
}

bool FileDispatcher::may_send() const {
    return std::ranges::any_of(jobs_, [](const auto& job) {
        const auto* sending = std::get_if<Sending>(&job.second);
        return sending && sending->transfer.may_send();
    });
}

void FileDispatcher::pump(std::uint64_t allowance, Instant now) {
    expire(now);
    for (auto next = jobs_.begin(); next != jobs_.end();) {
        auto& [id, job] = *next++;  // advanced first, because the job can end here
        if (auto* sending = std::get_if<Sending>(&job))
            allowance -= std::min(allowance, send_due(id, *sending, allowance, now));
    }
}

/// Returns the number of bytes in new blocks.
std::uint64_t FileDispatcher::send_due(std::uint64_t id, Sending& sending, std::uint64_t allowance,
                                       Instant now) {
    const auto sent = sending.transfer.send_due(now, allowance, outbox_);
    if (!sent) {
        fmt::print(stderr, "    [file] transfer {} abandoned: {}\n", id, sent.error());
        end(id, now);
        refuse(id, sent.error());
        return 0;
    }
    if (!sending.transfer.done()) return *sent;
    const FileMessage last_message = sending.transfer.last_message();
    end(id, now);
    reply(last_message);
    return *sent;
}

void FileDispatcher::restart() {
    jobs_.clear();
    max_jobs_ = 1;
    outbox_.clear();
    ended_.clear();
}

void FileDispatcher::expire(Instant now) {
    while (!ended_.empty() && now - ended_.front().at >= kEndedLifetime) ended_.pop_front();
    for (auto next = jobs_.begin(); next != jobs_.end();) {
        const auto& [id, job] = *next++;  // advanced first, because the job can end here
        if (const auto* hashing = std::get_if<Hashing>(&job)) {
            if (now - hashing->started_at < kDigestTimeout) continue;
            on_digest(hashing->number,
                      fail(fmt::format("file digest not ready after {} s", kDigestTimeout / 1s)), now);
            continue;
        }
        const auto* sending = std::get_if<Sending>(&job);
        const auto* receiving = std::get_if<Receiving>(&job);
        const bool unanswered =
            sending && !sending->transfer.accepted() && now - sending->offered_at >= protocol::kFileSilence;
        const bool halted = receiving && now - receiving->transfer.last_progress() >= protocol::kFileSilence;
        if (!unanswered && !halted) continue;
        const std::uint64_t ended = id;
        end(ended, now);
        refuse(ended, "file transfer stalled");
    }
}

/// Removes the transfer, including the partial file if it is incomplete.
void FileDispatcher::end(std::uint64_t transfer_id, Instant now) {
    jobs_.erase(transfer_id);
    if (ended_.size() == kMaxEnded) ended_.pop_front();
    ended_.push_back({transfer_id, now});
}

bool FileDispatcher::repeat_last_message(std::uint64_t transfer_id) {
    const auto ended = std::ranges::find(ended_, transfer_id, &Ended::transfer_id);
    if (ended == ended_.end()) return false;
    if (const auto last_message = ended->last_message) reply(*last_message);
    return true;
}

void FileDispatcher::refuse(std::uint64_t transfer_id, std::string_view reason) {
    const ByteView text = bytes_of(reason.substr(0, FileMessage::kMaxBodyLen));
    reply({PayloadType::FileError, {.transfer_id = transfer_id}, {text.begin(), text.end()}});
}

/// Sends the message. If it is the last one of a transfer that has just ended, also stores it, so that it can
/// be repeated.
void FileDispatcher::reply(const FileMessage& message) {
    if (!ended_.empty() && ended_.back().transfer_id == message.prefix.transfer_id)
        ended_.back().last_message = message;
    auto payload = message.encode();
    if (payload) {
        outbox_.push_back({message.payload_type, *std::move(payload)});
    } else {
        fmt::print(stderr, "    [file] file message: {}\n", base::debug(payload.error()));
    }
}

}  // namespace quillomar::host

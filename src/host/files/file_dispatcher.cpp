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

constexpr std::uint64_t kMostFileBytes = std::uint64_t{1} << 30;
constexpr std::uint16_t kMostJobs = 1;

constexpr Duration kDigestTime = 25s;
constexpr Duration kIdleLimit = 20s;
constexpr Duration kReplyLifetime = 15s;
constexpr Duration kEndedLifetime = 60s;
constexpr std::size_t kMostReplies = 32;
constexpr std::size_t kMostEnded = 4096;

Outcome<FileRefusal> refused(std::string text, std::string_view code = {}) {
    return fail(FileRefusal{std::move(text), code});
}

template <typename Body>
std::expected<Body, FileRefusal> decode(const FileMessage& message, std::string_view what) {
    auto body = Body::decode_body(message.body);
    if (!body) return fail(FileRefusal{fmt::format("decode {}: {}", what, base::debug(body.error()))});
    return *std::move(body);
}

bool wants_flow_control(const FileMessage& request) {
    return (request.prefix.flags & FilePrefix::kWantsFlowControl) != 0;
}

}  // namespace

void FileDispatcher::handle_message(const FileMessage& message, Instant now) {
    expire(now);
    const auto handled = dispatch(message, now);
    if (handled) return;
    fmt::print(stderr, "    [file] dispatcher rejected payload: {}\n", handled.error().text);
    refuse(message.prefix.transfer_id, handled.error().told());
}

FileDispatcher::Result FileDispatcher::dispatch(const FileMessage& message, Instant now) {
    switch (message.payload_type) {
        case PayloadType::FileOpen: return on_open(message);
        case PayloadType::FileListDir: return on_list(message);
        case PayloadType::FileReadRequest: return on_read_request(message, now);
        case PayloadType::FileWriteDecision: return on_write_decision(message, now);
        case PayloadType::FileBlockAck: return on_block_ack(message, now);
        case PayloadType::FileWriteOffer: return on_write_offer(message, now);
        case PayloadType::FileDigest: return on_inbound_digest(message, now);
        case PayloadType::FileDone: return on_inbound_done(message, now);
        case PayloadType::FileCancel:
        case PayloadType::FileError: {
            const FileMessage* running = running_request();
            if (running && running->prefix.transfer_id == message.prefix.transfer_id) end(now);
            return {};
        }
        default: return refused("unsupported host file message");
    }
}

FileDispatcher::Result FileDispatcher::on_open(const FileMessage& message) {
    TRY(const FileOpen wanted, decode<FileOpen>(message, "file open"));
    std::uint8_t granted = 0;
    if (access_.root) granted |= FileOpen::kRead | FileOpen::kList;
    if (access_.may_write()) granted |= FileOpen::kWrite;
    const FileOpen answer{.capabilities = static_cast<std::uint8_t>(wanted.capabilities & granted),
                          .jobs = kMostJobs,
                          .file_bytes = kMostFileBytes,
                          .queued_bytes = kMostFileBytes};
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

const FileMessage* FileDispatcher::running_request() const {
    return std::visit(
        [](const auto& job) -> const FileMessage* {
            if constexpr (requires { job.request; }) {
                return &job.request;
            } else {
                return nullptr;
            }
        },
        job_);
}

template <typename Kind>
Kind* FileDispatcher::find(std::uint64_t transfer_id) {
    auto* job = std::get_if<Kind>(&job_);
    return job && job->request.prefix.transfer_id == transfer_id ? job : nullptr;
}

std::expected<bool, FileRefusal> FileDispatcher::is_new(const FileMessage& request, Instant now) {
    const FileMessage* running = running_request();
    if (running && running->prefix.transfer_id == request.prefix.transfer_id) {
        if (*running != request) return fail(FileRefusal{"duplicate file transfer id"});
        // The controller may have missed the offer.
        auto* sending = std::get_if<Sending>(&job_);
        if (sending && !sending->transfer.accepted()) {
            sending->offered_at = now;
            reply(sending->transfer.offer());
        }
        return false;
    }
    if (is_known(request.prefix.transfer_id)) return false;
    if (ended_.size() >= kMostEnded) return fail(FileRefusal{std::string(protocol::kTooManyFilesEnded)});
    if (running) return fail(FileRefusal{std::string(protocol::kFileJobLimitReached)});
    return true;
}

FileDispatcher::Result FileDispatcher::on_read_request(const FileMessage& message, Instant now) {
    TRY(const bool begins, is_new(message, now));
    if (!begins) return {};
    TRY(const auto request, decode<protocol::FileReadRequest>(message, "read"));
    if (auto valid = validate_file_name(request.name); !valid) {
        return fail(refusal("unsafe destination basename", valid.error()));
    }
    TRY(const RootedDir* root, root_by_token(request.root));
    auto file = root->open_read(request.path);
    if (!file) return fail(refusal("open read file", file.error()));
    if (file->size > kMostFileBytes) {
        return fail(refusal("file limit", file_dispatch_error::TooLarge{}));
    }
    const std::uint64_t number = ++last_number_;
    auto done = [number, done = digest_done_](FileDigestJob::Outcome outcome) {
        done(number, std::move(outcome));
    };
    TRY(FileDigestJob digest, FileDigestJob::start(*std::move(file), std::move(done)));
    job_.emplace<Hashing>(message, number, now, std::move(digest));
    return {};
}

void FileDispatcher::on_digest(std::uint64_t number, FileDigestJob::Outcome outcome, Instant now) {
    auto* hashing = std::get_if<Hashing>(&job_);
    if (!hashing || hashing->number != number) return;  // it was cancelled
    const FileMessage request = std::move(hashing->request);
    if (!outcome) {
        fmt::print(stderr, "    [file] transfer {} not opened: {}\n", request.prefix.transfer_id,
                   outcome.error());
        refuse(request.prefix.transfer_id, outcome.error());
        return end(now);
    }
    const auto& sending = job_.emplace<Sending>(
        request, OutboundTransfer(request.prefix, *std::move(outcome), reliable_road_), now);
    reply(sending.transfer.offer());
}

FileDispatcher::Result FileDispatcher::on_write_decision(const FileMessage& message, Instant now) {
    TRY(const auto answer, decode<protocol::FileWriteDecision>(message, "write decision"));
    const std::uint64_t id = message.prefix.transfer_id;
    auto* sending = find<Sending>(id);
    if (answer.decision != protocol::FileWriteDecision::kAccept) {
        if (sending || find<Hashing>(id)) end(now);
        return {};
    }
    if (sending) return sending->transfer.accept(answer.offset, now);
    return is_known(id) ? Result{} : refused("unknown file transfer");
}

FileDispatcher::Result FileDispatcher::on_block_ack(const FileMessage& message, Instant now) {
    TRY(const auto ack, decode<protocol::FileBlockAck>(message, "block ack"));
    if (auto* sending = find<Sending>(message.prefix.transfer_id)) {
        sending->transfer.on_ack(ack, now);
    } else {
        repeat_cached(message.prefix.transfer_id, ack.acked_bytes);
    }
    return {};
}

FileDispatcher::Result FileDispatcher::on_write_offer(const FileMessage& message, Instant now) {
    if (!access_.write_allowed) return refused(std::string(kPermissionDenied));
    if (!access_.inbound_accept) return refused("inbound_write_not_confirmed", kPermissionDenied);
    TRY(const bool begins, is_new(message, now));
    if (!begins) return {};
    TRY(auto offer, decode<protocol::FileReadRequest>(message, "write offer"));
    if (auto valid = validate_file_name(offer.name); !valid) {
        return fail(refusal("unsafe source basename", valid.error()));
    }
    TRY(const RootedDir* root, root_by_token(offer.root));
    if (!root->writable()) return refused("file root is not writable", kPermissionDenied);
    if (offer.size > kMostFileBytes) {
        return fail(refusal("file limit", file_dispatch_error::TooLarge{}));
    }
    job_.emplace<Receiving>(message, InboundTransfer(message.prefix, std::move(offer), now));
    return {};
}

FileDispatcher::Result FileDispatcher::on_inbound_digest(const FileMessage& message, Instant now) {
    TRY(const auto digest, decode<protocol::FileDigest>(message, "inbound digest"));
    auto* receiving = find<Receiving>(message.prefix.transfer_id);
    if (!receiving) return refused("unknown inbound file transfer");
    TRY(const RootedDir* root, root_by_token(receiving->transfer.offer().root));
    auto decision = receiving->transfer.on_digest(message.prefix, digest, *root, now);
    if (!decision) {
        end(now);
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
    refuse(prefix.transfer_id, ack.error().told());
    if (receiving) end(now);
}

FileDispatcher::Result FileDispatcher::on_inbound_done(const FileMessage& message, Instant now) {
    TRY(const auto done, decode<protocol::FileDone>(message, "inbound done"));
    auto* receiving = find<Receiving>(message.prefix.transfer_id);
    if (!receiving) {
        const bool repeated = repeat_cached(message.prefix.transfer_id, done.final_size);
        return repeated ? Result{} : refused("unknown inbound file transfer");
    }
    const bool flow_control = wants_flow_control(receiving->request);
    auto confirmed = receiving->transfer.on_done(done);
    end(now);
    if (!confirmed) return fail(std::move(confirmed).error());
    const FileMessage answer{PayloadType::FileDone, message.prefix, confirmed->encode_body().value()};
    reply(answer);
    if (flow_control) cache(done.final_size, answer, now);
    return {};
}

void FileDispatcher::pump(std::uint64_t allowance, Instant now) {
    expire(now);
    auto* sending = std::get_if<Sending>(&job_);
    if (!sending) return;
    const std::uint64_t id = sending->request.prefix.transfer_id;
    if (auto sent = sending->transfer.send_due(now, allowance, outbox_); !sent) {
        fmt::print(stderr, "    [file] transfer {} abandoned: {}\n", id, sent.error());
        refuse(id, sent.error());
        return end(now);
    }
    if (!sending->transfer.done()) return;
    if (wants_flow_control(sending->request)) {
        const FilePayload& last = outbox_.back();
        cache(sending->transfer.size(), FileMessage::decode(last.type, last.payload).value(), now);
    }
    end(now);
}

void FileDispatcher::restart() {
    job_ = std::monostate();
    outbox_.clear();
    replies_.clear();
    ended_.clear();
}

void FileDispatcher::expire(Instant now) {
    while (!replies_.empty() && now - replies_.front().stored_at >= kReplyLifetime) replies_.pop_front();
    while (!ended_.empty() && now - ended_.front().second >= kEndedLifetime) ended_.pop_front();
    if (const auto* hashing = std::get_if<Hashing>(&job_);
        hashing && now - hashing->started_at >= kDigestTime) {
        return on_digest(hashing->number,
                         fail(fmt::format("file digest not ready after {} s", kDigestTime / 1s)), now);
    }
    const auto* sending = std::get_if<Sending>(&job_);
    const auto* receiving = std::get_if<Receiving>(&job_);
    const bool unanswered =
        sending && !sending->transfer.accepted() && now - sending->offered_at >= kIdleLimit;
    const bool halted = receiving && now - receiving->transfer.last_progress() >= kIdleLimit;
    if (unanswered || halted) end(now);
}

/// The transfer's file goes with it, unless it is whole.
void FileDispatcher::end(Instant now) {
    const std::uint64_t id = running_request()->prefix.transfer_id;
    job_ = std::monostate();
    if (!is_known(id)) ended_.emplace_back(id, now);
}

bool FileDispatcher::is_known(std::uint64_t transfer_id) const {
    return std::ranges::any_of(ended_, [&](const auto& ended) { return ended.first == transfer_id; });
}

void FileDispatcher::refuse(std::uint64_t transfer_id, std::string_view reason) {
    const ByteView text = bytes_of(reason.substr(0, FileMessage::kMaxBodyLen));
    reply({PayloadType::FileError, {.transfer_id = transfer_id}, {text.begin(), text.end()}});
}

void FileDispatcher::reply(const FileMessage& message) {
    auto payload = message.encode();
    if (payload) {
        outbox_.push_back({message.payload_type, *std::move(payload)});
    } else {
        fmt::print(stderr, "    [file] file message: {}\n", base::debug(payload.error()));
    }
}

void FileDispatcher::cache(std::uint64_t size, const FileMessage& message, Instant now) {
    const std::uint64_t id = message.prefix.transfer_id;
    std::erase_if(replies_, [id](const CachedReply& reply) { return reply.transfer_id == id; });
    if (replies_.size() >= kMostReplies) replies_.pop_front();
    replies_.push_back({id, size, message, now});
}

bool FileDispatcher::repeat_cached(std::uint64_t transfer_id, std::uint64_t size) {
    const auto cached = std::ranges::find_if(replies_, [&](const CachedReply& reply) {
        return reply.transfer_id == transfer_id && reply.size == size;
    });
    if (cached == replies_.end()) return false;
    reply(cached->message);
    return true;
}

}  // namespace quillomar::host

#include "host/files/outbound_transfer.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>

#include "base/system_call.h"

namespace quillomar::host {
namespace {

using protocol::FileBlock;
using protocol::FileMessage;
using protocol::FilePrefix;
using protocol::PayloadType;

constexpr std::size_t kReadAhead = 256 * 1024;

std::string text(const protocol::FileSendWindow::Statistics& s) {
    return fmt::format(
        "sent {} blocks, resent {}, timeouts {}, fast retransmits {}, duplicate acks {}, ignored acks {}",
        s.sent, s.resent, s.timeouts, s.fast_retransmits, s.duplicate_acks, s.ignored_acks);
}

}  // namespace

OutboundTransfer::OutboundTransfer(const FilePrefix& request, DigestedFile file, bool reliable_path)
    : request_(request), file_(std::move(file)), reliable_path_(reliable_path) {}

FileMessage OutboundTransfer::offer() const {
    FilePrefix answer = request_;
    if (wants_flow_control()) answer.flags = FilePrefix::kHasFlowControl;
    const protocol::FileDigest digest{.file_size = size(),
                                      .digest = {file_.sha256.begin(), file_.sha256.end()}};
    return {PayloadType::FileDigest, answer, digest.encode_body().value()};
}

Outcome<FileRefusal> OutboundTransfer::accept(std::uint64_t offset) {
    if (window_ && offset == start_offset_) return {};
    if (window_) return fail(FileRefusal{"decision state: conflicting repeated decision"});
    if (offset > size()) {
        const protocol::FilePayloadError error =
            protocol::file_payload_error::BlockOutOfRange{offset, 0, size()};
        return fail(FileRefusal{"decision state: " + base::debug(error)});
    }
    start_offset_ = offset;
    window_.emplace(protocol::FileSendWindow::Setup{.file_size = size(),
                                                    .start_offset = offset,
                                                    .large_window = wants_flow_control(),
                                                    .reliable_transport = reliable_path_});
    return {};
}

void OutboundTransfer::on_ack(const protocol::FileBlockAck& ack, Instant now, Duration waited) {
    if (!window_) return;
    const std::size_t in_flight = window_->in_flight();
    const auto result = window_->on_ack(ack, now);
    resend_budget_ += 2;
    if (result != protocol::FileSendWindow::AckResult::Advanced) return;
    const auto round_trip = window_->newest_round_trip();
    if (round_trip) pace_.acknowledged(in_flight - window_->in_flight(), *round_trip - waited, now);
}

std::expected<std::uint64_t, std::string> OutboundTransfer::send_due(Instant now, std::uint64_t allowance,
                                                                     FileOutbox& outbox) {
    if (!window_) return 0;
    if (auto ticked = window_->tick(now); !ticked) {
        return fail(fmt::format("{} ({})", protocol::message(ticked.error()), text(window_->statistics())));
    }
    resend(now, outbox);
    std::uint64_t sent = 0;
    while (sent < allowance && may_send()) {
        TRY(FileBlock block, read_next_block());
        outbox.push_back({PayloadType::FileBlock, block.encode()});
        sent += block.data.size();
        window_->record_sent(std::move(block), now).value();  // can't fail while the window is open
    }
    const auto& statistics = window_->statistics();
    if (done() && statistics.resent + statistics.timeouts + statistics.ignored_acks > 0) {
        fmt::print(stderr, "    [file] transfer {} finished with repairs: {}\n", request_.transfer_id,
                   text(statistics));
    }
    return sent;
}

FileMessage OutboundTransfer::last_message() const {
    const protocol::FileDone done{.final_size = size(), .digest = {file_.sha256.begin(), file_.sha256.end()}};
    return {PayloadType::FileDone, prefix(), done.encode_body().value()};
}

/// Sends lost blocks again, at the rate at which acknowledgements arrive.
void OutboundTransfer::resend(Instant now, FileOutbox& outbox) {
    const std::uint64_t timeouts = window_->statistics().timeouts;
    if (std::exchange(seen_timeouts_, timeouts) != timeouts) {
        pace_.timed_out();
        resend_budget_ = 1;  // its acknowledgement shows which of the others have arrived
    }
    resend_budget_ = std::min(resend_budget_, pace_.blocks());
    while (resend_budget_ > 0) {
        const FileBlock* block = window_->next_retransmission(now);
        if (!block) return;
        outbox.push_back({PayloadType::FileBlock, block->encode()});
        --resend_budget_;
    }
}

std::expected<FileBlock, std::string> OutboundTransfer::read_next_block() {
    const std::uint64_t offset = window_->next_offset();
    TRY(const ByteView data, read(offset));
    auto block = FileBlock::build(prefix(), window_->next_index(), offset, size(), data);
    if (!block) return fail("build block: " + base::debug(block.error()));
    return *std::move(block);
}

std::expected<ByteView, std::string> OutboundTransfer::read(std::uint64_t offset) {
    const std::uint64_t length = std::min<std::uint64_t>(FileBlock::kMaxDataLen, size() - offset);
    if (offset < read_ahead_offset_ || offset + length > read_ahead_offset_ + read_ahead_.size()) {
        read_ahead_.resize(std::min<std::uint64_t>(kReadAhead, size() - offset));
        const auto count = base::retry_interrupted([&] {
            return ::pread(file_.source.file.get(), read_ahead_.data(), read_ahead_.size(),
                           static_cast<off_t>(offset));
        });
        if (!count) return fail("read transfer block: " + count.error().message());
        read_ahead_.resize(*count);
        read_ahead_offset_ = offset;
        if (read_ahead_.size() < length) return fail(std::string("file read ended before negotiated size"));
    }
    return ByteView(read_ahead_).subspan(offset - read_ahead_offset_, length);
}

}  // namespace quillomar::host

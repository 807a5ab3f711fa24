#include "host/relays/attach_writer.h"

#include <fmt/format.h>

#include "protocol/relay/relay_texts.h"

namespace quillomar::host {
namespace {

using protocol::PayloadType;

constexpr Duration kKeepaliveInterval = 5s;
constexpr Duration kWriteTimeout = 15s;

}  // namespace

AttachWriter::AttachWriter(std::string region, std::uint64_t connection_id,
                           std::shared_ptr<const AttachStream> stream, std::shared_ptr<TcpOutbox> outbox,
                           std::shared_ptr<AttachDeadline> deadline)
    : name_(fmt::format("region={} cid={}", region, protocol::cid_text(connection_id))),
      connection_id_(connection_id),
      stream_(std::move(stream)),
      outbox_(std::move(outbox)),
      deadline_(std::move(deadline)) {}

void AttachWriter::run() {
    if (const auto written = write_all(); !written) {
        fmt::print(stderr, "[daemon][tcp] {}: attach writer stopped: {}; closing this attach\n", name_,
                   written.error());
        deadline_->writer_failed();
        stream_->socket().shut_down();
    }
    outbox_->close_and_clear();
}

Outcome<std::string> AttachWriter::write_all() {
    while (true) {
        const TcpOutbox::Next next = outbox_->next(base::monotonic_now() + kKeepaliveInterval);
        if (std::holds_alternative<TcpOutbox::Abandoned>(next)) return {};
        if (const auto* failed = std::get_if<TcpOutbox::Failed>(&next)) return fail(failed->reason);
        const auto* frame = std::get_if<Bytes>(&next);
        TRY_DO(frame ? write(*frame) : on_idle());
    }
}

Outcome<std::string> AttachWriter::write(ByteView frame) {
    const auto header = protocol::FrameHeader::decode(frame);
    if (header && (header->is(PayloadType::HsHostAuth) || header->is(PayloadType::HsFinished)))
        deadline_->mark_in_use();
    return stream_->write_frame(frame, base::monotonic_now() + kWriteTimeout);
}

Outcome<std::string> AttachWriter::on_idle() {
    const auto attach = deadline_->snapshot();
    if (attach.in_use) {
        if (deadline_->release_if_idle()) {
            fmt::print(
                stderr,
                "[daemon][tcp] {}: session on this attach ended; idle deadline and keepalive restored\n",
                name_);
        }
        return {};
    }
    if (attach.had_session && !deadline_->check(base::monotonic_now())) {
        fmt::print(
            "[daemon][tcp] {}: the attach's deadline passed after its session ended; closing this attach\n",
            name_);
        return fail(std::string("idle after session"));
    }
    protocol::Frame keepalive;
    keepalive.connection_id = connection_id_;
    keepalive.session_marker = protocol::Frame::kMarkerV2;
    keepalive.timestamp_us = base::unix_time_us();
    keepalive.payload_type = PayloadType::TcpAttachKeepalive;
    return write(keepalive.encode().value());
}

}  // namespace quillomar::host

#include "client/files/file_transfers.h"

#include "protocol/control/host_info.h"
#include "transport/connection_diagnostics.h"

namespace quillomar::client {
namespace {

using protocol::FileBlock;
using protocol::FileMessage;
using protocol::FilePrefix;
using protocol::PayloadType;
using transport::connect_error::Protocol;

/// More than a host has in flight at a time.
constexpr std::size_t kQueuedPayloads = 1024;

/// Returns the id of the transfer that a payload belongs to, even if the rest of the payload is invalid.
std::optional<std::uint64_t> transfer_of(ByteView payload) {
    constexpr std::uint8_t kVersion = 1;
    if (payload.size() < FilePrefix::kLen || payload[0] != kVersion) return std::nullopt;
    return base::ByteReader(payload.subspan(1)).u64();
}

OutboundCommand file_command(PayloadType type, Bytes payload) {
    return {.payload_type = type,
            .payload = std::move(payload),
            .timestamp_us = base::unix_time_us(),
            .channel = protocol::Channel::File,
            .stream_id = protocol::Frame::kFileStream};
}

FileArrival read(PayloadType type, ByteView payload) {
    if (type == PayloadType::FileBlock) {
        auto block = FileBlock::decode(payload);
        if (!block) return fail(Protocol{"file block decode failed"});
        return *std::move(block);
    }
    auto message = FileMessage::decode(type, payload);
    if (!message) return fail(Protocol{"file message decode failed"});
    return *std::move(message);
}

}  // namespace

std::expected<FileTransferRegistration, transport::ConnectError> FileTransfers::register_transfer(
    std::uint64_t transfer_id) {
    std::lock_guard lock(transfers_lock_);
    if (ended_) return fail(Protocol{"session disconnected"});
    auto arrivals = std::make_shared<FileArrivals>(kQueuedPayloads);
    if (!transfers_.try_emplace(transfer_id, arrivals).second) {
        return fail(Protocol{"duplicate file transfer id"});
    }
    return FileTransferRegistration(shared_from_this(), transfer_id, std::move(arrivals));
}

void FileTransfers::remove(std::uint64_t transfer_id) {
    std::lock_guard lock(transfers_lock_);
    const auto transfer = transfers_.find(transfer_id);
    if (transfer == transfers_.end()) return;
    transfer->second->close();
    transfers_.erase(transfer);
}

FileTransfers::Result FileTransfers::cancel_file_transfer(std::uint64_t transfer_id) {
    remove(transfer_id);
    return send_file_message({.payload_type = PayloadType::FileCancel, .prefix = {transfer_id}, .body = {}});
}

FileTransfers::Result FileTransfers::send_file_message(const FileMessage& message) const {
    auto payload = message.encode();
    if (!payload) return fail(Protocol{"file message encode failed"});
    return outbound_.send(OutboundLane::FileMessages,
                          file_command(message.payload_type, *std::move(payload)));
}

FileTransfers::Result FileTransfers::send_file_ack(const FilePrefix& prefix,
                                                   const protocol::FileBlockAck& ack) const {
    const FileMessage answer{PayloadType::FileBlockAck, prefix, ack.encode_body()};
    const auto sent = outbound_.try_send(OutboundLane::FileMessages,
                                         file_command(answer.payload_type, answer.encode().value()));
    if (sent == base::Sent::Closed) return fail(Protocol{"outbound arbiter stopped"});
    return {};
}

bool FileTransfers::host_supports_repeated_requests() const {
    return (host_capabilities_ & protocol::HostInfoBody::kRepeatedFileRequests) != 0;
}

bool FileTransfers::host_is_lost() const {
    return ended_ || base::monotonic_now() - last_received_at_.load() >= silence_timeout_;
}

void FileTransfers::on_payload(PayloadType type, ByteView payload) {
    const auto transfer_id = transfer_of(payload);
    if (!transfer_id) {
        return transport::diagnostic_event("[09]", "file_frame_drop",
                                           {{"error", "protocol: file payload prefix decode failed"}});
    }
    std::lock_guard lock(transfers_lock_);
    const auto transfer = transfers_.find(*transfer_id);
    if (transfer == transfers_.end()) {
        ++unrouted_payloads_;
        return;
    }
    last_received_at_ = base::monotonic_now();
    if (transfer->second->try_send(read(type, payload)) != base::Sent::Ok) ++dropped_payloads_;
}

void FileTransfers::end_session() {
    std::lock_guard lock(transfers_lock_);
    ended_ = true;
    for (const auto& [id, arrivals] : transfers_) arrivals->close();
    transfers_.clear();
}

FileTransferRegistration::~FileTransferRegistration() {
    if (transfers_) transfers_->remove(transfer_id_);
}

std::expected<std::optional<FilePayload>, transport::ConnectError>
FileTransferRegistration::receive_file_payload(Instant deadline) const {
    auto arrival = arrivals_->recv_until(deadline);
    if (arrival && !*arrival) return fail(arrival->error());
    if (arrival) return **std::move(arrival);
    if (arrivals_->finished() && !transfers_->session_ended()) {
        return fail(Protocol{"file transfer channel closed"});
    }
    return std::nullopt;
}

FileArrival FileTransferRegistration::receive_file_payload_by(Instant deadline) const {
    TRY(auto payload, receive_file_payload(deadline));
    if (!payload) return fail(Protocol{"file payload timeout"});
    return *std::move(payload);
}

FileArrival FileTransferRegistration::receive_opening_answer(const FileMessage& request) const {
    const Instant deadline = base::monotonic_now() + protocol::kFileSilence;
    for (std::uint32_t silences = 1;; ++silences) {
        const Instant repeat_at = base::monotonic_now() + kFileRepeat.after(silences);
        if (repeat_at >= deadline) return receive_file_payload_by(deadline);
        TRY(auto payload, receive_file_payload(repeat_at));
        if (payload) return *std::move(payload);
        if (transfers_->session_ended()) return fail(Protocol{"file payload timeout"});
        TRY_DO(transfers_->send_file_message(request));
    }
}

}  // namespace quillomar::client

#include "client/files/file_channel_client.h"

#include <algorithm>

#include "base/strings.h"

namespace quillomar::client {
namespace {

using protocol::FileMessage;
using protocol::PayloadType;
using transport::ConnectError;
using transport::connect_error::Protocol;

/// Error messages of a request.
struct Texts {
    std::string_view rejected;
    std::string_view unexpected;
};

std::expected<Bytes, ConnectError> send_request(FileTransfers& transfers, const FileMessage& request,
                                                PayloadType answer_type, const Texts& texts) {
    TRY(const FileTransferRegistration transfer, transfers.register_transfer(request.prefix.transfer_id));
    TRY_DO(transfers.send_file_message(request));
    TRY(FilePayload payload, transfer.receive_opening_answer(request));
    auto* answer = std::get_if<FileMessage>(&payload);
    if (answer != nullptr && is_refusal(*answer))
        return fail(file_message_error(texts.rejected, answer->body));
    if (answer == nullptr || answer->payload_type != answer_type) return fail(Protocol{texts.unexpected});
    return std::move(answer->body);
}

}  // namespace

std::expected<protocol::FileOpen, ConnectError> FileChannelClient::open_file_channel(
    std::uint64_t transfer_id) const {
    const protocol::FileOpen request{.jobs = FileTransfers::kMaxConcurrentFiles};
    TRY(const Bytes answer,
        send_request(*transfers_, {PayloadType::FileOpen, {transfer_id}, request.encode_body()},
                     PayloadType::FileOpenAck, {"file open rejected by host", "expected file open ack"}));
    const auto granted = protocol::FileOpen::decode_body(answer);
    if (!granted) return fail(Protocol{"file open ack decode failed"});
    transfers_->on_open(*granted);
    return *granted;
}

std::expected<protocol::FileListDirResult, ConnectError> FileChannelClient::list_file_directory(
    const protocol::FileListDir& request, std::uint64_t transfer_id) const {
    auto body = request.encode_body();
    if (!body) return fail(Protocol{"file list request encode failed"});
    TRY(const Bytes answer,
        send_request(*transfers_, {PayloadType::FileListDir, {transfer_id}, *std::move(body)},
                     PayloadType::FileListDirResult,
                     {"file list rejected by host", "expected file list result"}));
    auto listing = protocol::FileListDirResult::decode_body(answer);
    if (!listing) return fail(Protocol{"file list result decode failed"});
    for (protocol::FileListEntry& entry : listing->entries) {
        if (entry.path.empty()) entry.path = entry.name;
    }
    return *std::move(listing);
}

bool is_refusal(const FileMessage& message) {
    return message.payload_type == PayloadType::FileError || message.payload_type == PayloadType::FileCancel;
}

ConnectError file_message_error(std::string_view other, ByteView body) {
    static constexpr std::string_view kKnown[] = {"permission_denied", "path_denied", "quota",
                                                  "file transfer cancelled"};
    const auto* known = std::ranges::find(kKnown, base::trim(text_of(body)));
    return Protocol{known != std::end(kKnown) ? *known : other};
}

}  // namespace quillomar::client

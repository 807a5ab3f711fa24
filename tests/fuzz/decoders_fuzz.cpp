#include "base/json_value.h"
#include "protocol/auth_password.h"
#include "protocol/clipboard.h"
#include "protocol/enveloped_handshake.h"
#include "protocol/file_messages.h"
#include "protocol/frame.h"
#include "protocol/handshake_chunks.h"
#include "protocol/handshake_records.h"
#include "protocol/source_cookie.h"

using namespace quillomar;

namespace {

void read_handshake(ByteView input) {
    (void)protocol::parse_client_hello_v3(input);
    (void)protocol::parse_hello_retry_cookie(input);
    (void)protocol::parse_host_hello_v2(input, {});
    (void)protocol::parse_host_capability_v1(input);
    (void)protocol::parse_client_auth_v2(input);
    (void)protocol::SourceCookie::decode(input);
    (void)protocol::enveloped::HandshakeMessage::decode(input);
    (void)protocol::parse_auth_password_submit(input);
    (void)protocol::parse_auth_password_result(input);
    if (auto chunk = protocol::HsChunkPacket::decode(input)) {
        (void)protocol::HsChunkReassembler(65536).feed(*std::move(chunk));
    }
}

void read_files(ByteView input) {
    (void)protocol::FileMessage::decode(protocol::PayloadType::FileOpen, input);
    (void)protocol::FileBlock::decode(input);
    (void)protocol::FileListDir::decode_body(input);
    (void)protocol::FileListDirResult::decode_body(input);
    (void)protocol::FileReadRequest::decode_body(input);
    (void)protocol::FileWriteDecision::decode_body(input);
    (void)protocol::FileDigest::decode_body(input);
    (void)protocol::FileDone::decode_body(input);
}

}  // namespace

/// Hands the same input to every decoder of what strangers can send.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    ByteView input(data, size);
    (void)base::parse_json(text_of(input));
    (void)protocol::Frame::decode(input);
    (void)protocol::decode_clipboard_wire(input);
    read_files(input);
    read_handshake(input);
    return 0;
}

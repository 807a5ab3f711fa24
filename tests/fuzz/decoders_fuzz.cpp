#include "protocol/clipboard.h"
#include "protocol/file_messages.h"
#include "protocol/frame.h"

using namespace quillomar;

/// Hands the same input to every decoder of what strangers can send.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    ByteView input(data, size);
    (void)protocol::Frame::decode(input);
    (void)protocol::decode_clipboard_wire(input);
    (void)protocol::FileMessage::decode(protocol::PayloadType::FileOpen, input);
    (void)protocol::FileBlock::decode(input);
    (void)protocol::FileListDir::decode_body(input);
    (void)protocol::FileListDirResult::decode_body(input);
    (void)protocol::FileReadRequest::decode_body(input);
    (void)protocol::FileWriteDecision::decode_body(input);
    (void)protocol::FileDigest::decode_body(input);
    (void)protocol::FileDone::decode_body(input);
    return 0;
}

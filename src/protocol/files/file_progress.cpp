#include "protocol/files/file_progress.h"

namespace quillomar::protocol {

using namespace file_payload_error;

namespace {
bool runs(FileTransferState state) {
    return state == FileTransferState::Accepted || state == FileTransferState::Streaming;
}
}  // namespace

Outcome<FilePayloadError> FileProgress::check(const FileBlock& block) const {
    if (!runs(state)) return fail(StateViolation{state, PayloadType::FileBlock});
    TRY_DO(block.check());
    if (block.negotiated_size != size) {
        return fail(BlockOutOfRange{block.offset, block.data.size(), block.negotiated_size});
    }
    return {};
}

Outcome<FilePayloadError> FileProgress::add(const FileBlock& block) {
    TRY_DO(check(block));
    if (block.offset != bytes) return fail(NonContiguousBlock{bytes, block.offset});
    advance(block);
    return {};
}

void FileProgress::advance(const FileBlock& block) {
    bytes = block.end();
    ++blocks;
    state = FileTransferState::Streaming;
}

Outcome<FilePayloadError> FileProgress::finish(std::uint64_t final_size) {
    if (!runs(state) || bytes != size || final_size != size)
        return fail(StateViolation{state, PayloadType::FileDone});
    state = FileTransferState::Done;
    return {};
}

}  // namespace quillomar::protocol

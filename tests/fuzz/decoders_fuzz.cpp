#include "protocol/frame.h"

using namespace quillomar;

/// Hands the same input to every decoder of what strangers can send.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    ByteView input(data, size);
    (void)protocol::Frame::decode(input);
    return 0;
}

#include "base/sip_hash.h"

#include <bit>

namespace quillomar::base {
namespace {

struct SipState {
    std::uint64_t v0 = 0x736f6d6570736575;
    std::uint64_t v1 = 0x646f72616e646f6d;
    std::uint64_t v2 = 0x6c7967656e657261;
    std::uint64_t v3 = 0x7465646279746573;

    void round() {
        v0 += v1;
        v2 += v3;
        v1 = std::rotl(v1, 13) ^ v0;
        v3 = std::rotl(v3, 16) ^ v2;
        v0 = std::rotl(v0, 32);
        v2 += v1;
        v0 += v3;
        v1 = std::rotl(v1, 17) ^ v2;
        v3 = std::rotl(v3, 21) ^ v0;
        v2 = std::rotl(v2, 32);
    }
    void word(std::uint64_t word) {
        v3 ^= word;
        round();
        v0 ^= word;
    }
};

std::uint64_t little_endian(ByteView bytes) {
    std::uint64_t word = 0;
    for (std::size_t i = 0; i < bytes.size(); ++i) word |= std::uint64_t{bytes[i]} << (8 * i);
    return word;
}

}  // namespace

std::uint64_t sip_hash_13(ByteView bytes, SipKey key) {
    constexpr std::size_t kWord = sizeof(std::uint64_t);
    const std::uint64_t length = bytes.size();
    SipState state;
    state.v0 ^= key.first;
    state.v1 ^= key.second;
    state.v2 ^= key.first;
    state.v3 ^= key.second;
    for (; bytes.size() >= kWord; bytes = bytes.subspan(kWord)) state.word(little_endian(bytes.first(kWord)));
    state.word(length << 56 | little_endian(bytes));
    state.v2 ^= 0xFF;
    for (int i = 0; i < 3; ++i) state.round();
    return state.v0 ^ state.v1 ^ state.v2 ^ state.v3;
}

}  // namespace quillomar::base

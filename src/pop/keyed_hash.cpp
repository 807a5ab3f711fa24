#include "pop/keyed_hash.h"

#include "base/sip_hash.h"
#include "crypto/suite.h"

namespace quillomar::pop {
namespace {

struct HashKey {
    HashKey() {
        std::array<std::uint8_t, 16> random{};
        crypto::fill_random(random);
        base::ByteReader reader(random);
        first = reader.u64();
        second = reader.u64();
    }
    std::uint64_t first;
    std::uint64_t second;
};
const HashKey key;

}  // namespace

std::size_t KeyedHash::operator()(std::uint64_t number) const noexcept {
    const auto product = static_cast<unsigned __int128>(number ^ key.first) * (key.second | 1);
    return static_cast<std::uint64_t>(product >> 64) ^ static_cast<std::uint64_t>(product);
}

std::size_t KeyedHash::operator()(std::string_view text) const noexcept {
    return base::sip_hash_13(bytes_of(text), {key.first, key.second});
}

}  // namespace quillomar::pop

#include "pop/reporter_port.h"

#include "base/hex.h"
#include "crypto/suite.h"

namespace quillomar::pop {

std::string new_session_key() {
    std::array<std::uint8_t, 16> key{};
    crypto::fill_random(key);
    return base::to_hex(key);
}

}  // namespace quillomar::pop

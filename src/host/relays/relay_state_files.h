#pragma once

#include <cstdint>

#include "host/records.h"

/// What the host must remember of its talks with relays, across restarts. Losing it costs little: a file that
/// can't be read or written is passed over.
namespace quillomar::host {

/// The nonce of the last registration; 0 when there is none.
std::uint64_t load_registration_nonce();
void save_registration_nonce(std::uint64_t nonce);

/// The last echo that each relay was believed.
PopEchoReplayFile load_pop_echo_watermark();
void save_pop_echo_watermark(const PopEchoReplayFile& watermarks);

}  // namespace quillomar::host

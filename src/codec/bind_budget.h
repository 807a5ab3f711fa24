#pragma once

#include <deque>
#include <string_view>

#include "base/clock.h"
#include "base/guarded.h"
#include "codec/codec_error.h"

namespace quillomar::codec {

/// Limits how often decoders are built, so that a stream that keeps failing can't do it in a tight loop: at
/// most six in ten seconds. Any thread may charge it.
class DecoderBindBudget {
 public:
    bool has_room_at(Instant now) const;
    /// False, and nothing charged, when there is no room.
    bool try_charge_at(Instant now);

 private:
    base::Guarded<std::deque<Instant>> charges_;  ///< oldest first
};

/// Marks the text of a DecodeFailed that only says that the budget was used up.
inline constexpr std::string_view kBindRefused = "[bind-refused]";
bool is_bind_refusal(const CodecError& error);

}  // namespace quillomar::codec

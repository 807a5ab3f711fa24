#pragma once

#include <deque>
#include <string_view>

#include "base/clock.h"
#include "base/guarded.h"
#include "codec/codec_error.h"

namespace quillomar::codec {

/// Limits how often decoders are created to 6 times per 10 seconds. Otherwise a stream that keeps failing
/// could create them in a tight loop. Thread-safe.
class DecoderBindBudget {
 public:
    bool has_room_at(Instant now) const;
    /// Returns false without charging anything if the budget is used up.
    bool try_charge_at(Instant now);

 private:
    base::Guarded<std::deque<Instant>> charges_;  ///< oldest first
};

/// Marks the message of a DecodeFailed error whose only cause is that the budget was used up.
inline constexpr std::string_view kBindRefused = "[bind-refused]";
bool is_bind_refusal(const CodecError& error);

}  // namespace quillomar::codec

/*
 * Keeps the times of recent charges and refuses a new one while six of them are younger than ten
 * seconds. It also recognizes errors that carry the refusal marker.
 */
#include "codec/bind_budget.h"

#include <algorithm>

namespace quillomar::codec {
namespace {

constexpr auto kWindow = 10s;
constexpr std::size_t kLimit = 6;

bool has_aged_out(Instant charge, Instant now) { return now - charge >= kWindow; }

}  // namespace

bool DecoderBindBudget::has_room_at(Instant now) const {
    return charges_.read([now](const std::deque<Instant>& charges) {
        // Reading can't remove old charges, so they are skipped while counting.
        auto young = std::count_if(charges.begin(), charges.end(),
                                   [now](Instant charge) { return !has_aged_out(charge, now); });
        return static_cast<std::size_t>(young) < kLimit;
    });
}

bool DecoderBindBudget::try_charge_at(Instant now) {
    return charges_.change([now](std::deque<Instant>& charges) {
        while (!charges.empty() && has_aged_out(charges.front(), now)) charges.pop_front();
        // A refused attempt isn't recorded, so retrying doesn't prolong the wait.
        if (charges.size() >= kLimit) return false;
        charges.push_back(now);
        return true;
    });
}

bool is_bind_refusal(const CodecError& error) {
    const auto* failure = std::get_if<codec_error::DecodeFailed>(&error);
    // The marker may stand anywhere, since callers can put text before it.
    return failure != nullptr && failure->text.find(kBindRefused) != std::string::npos;
}

}  // namespace quillomar::codec

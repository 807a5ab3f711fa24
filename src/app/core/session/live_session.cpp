#include "app/core/session/live_session.h"

#include <utility>

namespace quillomar::app {

void LiveSession::set_away(bool away) {
    const Instant now = base::monotonic_now();
    if (away) {
        if (!away_since_) away_since_ = now;
        return;
    }
    const Duration absence = now - std::exchange(away_since_, std::nullopt).value_or(now);
    if (shown_ && !ending_) Q_EMIT user_returned(absence);
}

}  // namespace quillomar::app

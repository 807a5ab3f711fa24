#pragma once

#include <QObject>
#include <optional>

#include "base/clock.h"

namespace quillomar::app {

/// The state that all parts of a remote desktop share: its session in the client library, and whether the
/// user is looking at it.
class LiveSession : public QObject {
    Q_OBJECT
 public:
    /// Returns the id of the session in the client library. It changes when a lost connection is replaced;
    /// see renewed().
    std::int64_t session() const { return session_; }
    /// Returns true if the session's tab is visible. Hidden sessions request video frames less often.
    bool is_shown() const { return shown_; }
    /// Call with true when the window is minimized, and with false when the user returns to it. is_shown()
    /// doesn't change.
    void set_away(bool away);
    bool is_away() const { return away_since_.has_value(); }
    /// Returns true if the tab is closing. No more requests are sent then.
    bool is_ending() const { return ending_; }

 Q_SIGNALS:
    /// Emitted when session() has changed; the new session needs all settings of the old one.
    void renewed();
    void user_returned(Duration absence);  ///< emitted when the user looks at the session again

 protected:
    explicit LiveSession(std::int64_t session) : session_(session) {}

    std::int64_t session_;
    bool shown_ = false;
    bool ending_ = false;

 private:
    std::optional<Instant> away_since_;
};

}  // namespace quillomar::app

#pragma once

#include <QObject>
#include <optional>

#include "base/clock.h"

namespace quillomar::app {

/// What the parts of a remote desktop go by: which session of the library it has, and who looks at it.
class LiveSession : public QObject {
    Q_OBJECT
 public:
    /// The library's number for calls. Another one once the link was lost: see renewed().
    std::int64_t session() const { return session_; }
    /// Only what is shown is asked for pictures all the time.
    bool is_shown() const { return shown_; }
    /// The window is minimised: it counts as shown, but nobody looks. Whoever comes back to the window, from
    /// wherever, isn't away.
    void set_away(bool away);
    bool is_away() const { return away_since_.has_value(); }
    /// The tab is closing: nothing is asked any more.
    bool is_ending() const { return ending_; }

 Q_SIGNALS:
    void renewed();                    ///< what the old session knew the new one has to be told
    void came_back(Duration absence);  ///< the person looks again

 protected:
    explicit LiveSession(std::int64_t session) : session_(session) {}

    std::int64_t session_;
    bool shown_ = false;
    bool ending_ = false;

 private:
    std::optional<Instant> away_since_;
};

}  // namespace quillomar::app

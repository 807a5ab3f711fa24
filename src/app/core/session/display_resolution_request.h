#pragma once

#include <QFuture>
#include <QObject>
#include <QTimer>
#include <chrono>
#include <optional>

#include "app/core/common/library.h"
#include "app/core/session/display_mode.h"
#include "app/core/session/live_session.h"
#include "client/bridge/session_records.h"

namespace quillomar::app {

/// A mode that the host offers for one of its displays.
struct ResolutionChoice {
    int display_index = 0;
    int width = 0;
    int height = 0;
    ResolutionVariant variant{};
    bool request_hidpi = true;  ///< also for hosts that don't tell variants apart
};

/// Requests have the numbers 1 to 65535, and round again.
int next_display_request_number(int last);

/// Has a remote display switched to another mode, and knows how that goes.
class DisplayResolutionRequestTracker : public QObject {
    Q_OBJECT
 public:
    DisplayResolutionRequestTracker(Library& library, const LiveSession& session);

    /// What the host offers for its display, and what that has now; nothing before it has told.
    const std::optional<bridge::SupportedResolutions>& supported_resolutions() const { return report_; }
    void take_report(const bridge::SupportedResolutions& report);

    /// Nothing: the display's original mode. Takes the place of a request that is still pending.
    QFuture<void> request_display_resolution(std::optional<ResolutionChoice> choice);

    /// The host may still do it, also when it hasn't in time.
    bool is_pending() const { return request_.has_value(); }
    bool is_switching() const { return is_pending() && outcome_ == ResolutionOutcome::None; }
    ResolutionOutcome outcome() const { return outcome_; }

    /// After which a request is `Unconfirmed`.
    std::chrono::milliseconds time_limit = std::chrono::seconds(6);

 Q_SIGNALS:
    void changed();
    void requested();  ///< the host is about to be asked

 private:
    DisplayModeRequest numbered(const std::optional<ResolutionChoice>& choice);
    void finish(ResolutionOutcome outcome);

    Library& library_;
    const LiveSession& session_;
    std::optional<bridge::SupportedResolutions> report_;
    std::optional<DisplayModeRequest> request_;
    ResolutionOutcome outcome_ = ResolutionOutcome::None;
    int last_number_ = 0;
    int requests_ = 0;  // so far
    QTimer timer_;
};

}  // namespace quillomar::app

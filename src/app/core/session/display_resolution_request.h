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
    bool request_hidpi = true;  ///< also true for hosts that don't distinguish between variants
};

/// Returns the number after `last`: 1 to 65535, and then 1 again.
int next_display_request_number(int last);

/// Requests another mode for the remote display, and tracks whether the host has switched to it.
class DisplayResolutionRequestTracker : public QObject {
    Q_OBJECT
 public:
    DisplayResolutionRequestTracker(Library& library, const LiveSession& session);

    /// Returns the display's current mode and the modes that the host offers. Returns std::nullopt until the
    /// host has reported them.
    const std::optional<bridge::SupportedResolutions>& supported_resolutions() const { return report_; }
    void handle_report(const bridge::SupportedResolutions& report);

    /// Replaces a pending request. std::nullopt restores the display's original mode.
    QFuture<void> request_display_resolution(std::optional<ResolutionChoice> choice);

    /// Returns true until the host has answered. It may still answer after `time_limit`.
    bool is_pending() const { return request_.has_value(); }
    bool is_switching() const { return is_pending() && outcome_ == ResolutionOutcome::None; }
    ResolutionOutcome outcome() const { return outcome_; }

    /// Time after which the outcome of a pending request is `Unconfirmed`.
    std::chrono::milliseconds time_limit = std::chrono::seconds(6);

 Q_SIGNALS:
    void changed();
    void requested();  ///< emitted before the request is sent

 private:
    DisplayModeRequest with_request_number(const std::optional<ResolutionChoice>& choice);
    void finish(ResolutionOutcome outcome);

    Library& library_;
    const LiveSession& session_;
    std::optional<bridge::SupportedResolutions> report_;
    std::optional<DisplayModeRequest> request_;
    ResolutionOutcome outcome_ = ResolutionOutcome::None;
    int last_number_ = 0;
    int requests_ = 0;  // number of requests so far
    QTimer timer_;
};

}  // namespace quillomar::app

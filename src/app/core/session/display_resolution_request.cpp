#include "app/core/session/display_resolution_request.h"

#include "app/core/common/coroutine.h"
#include "client/bridge/calls.h"

namespace quillomar::app {

int next_display_request_number(int last) {
    constexpr int kNumbers = 65'535;
    return last % kNumbers + 1;
}

DisplayResolutionRequestTracker::DisplayResolutionRequestTracker(Library& library, const LiveSession& session)
    : library_(library), session_(session) {
    timer_.setSingleShot(true);
    connect(&session, &LiveSession::renewed, this, [this] {
        if (is_pending()) finish(ResolutionOutcome::None);  // no answer will arrive in the new session
    });
    connect(&timer_, &QTimer::timeout, this, [this] {
        outcome_ = ResolutionOutcome::Unconfirmed;
        Q_EMIT changed();
    });
}

/// Numbers the request if the host distinguishes between variants. Other hosts don't report which request
/// they answer.
DisplayModeRequest DisplayResolutionRequestTracker::with_request_number(
    const std::optional<ResolutionChoice>& choice) {
    const bool is_tracked = report_ && report_->current_hidpi;
    if (is_tracked) last_number_ = next_display_request_number(last_number_);
    const int number = is_tracked ? last_number_ : 0;
    if (!choice) return {.restore = true, .number = number};
    return {.width = choice->width, .height = choice->height, .variant = choice->variant, .number = number};
}

QFuture<void> DisplayResolutionRequestTracker::request_display_resolution(
    std::optional<ResolutionChoice> choice) {
    if (session_.is_ending()) co_return;
    const int count = ++requests_;
    const DisplayModeRequest request = with_request_number(choice);
    request_ = request;
    outcome_ = ResolutionOutcome::None;
    timer_.start(time_limit);
    Q_EMIT changed();
    Q_EMIT requested();

    const int display = choice ? choice->display_index : report_ ? report_->display_index : 0;
    const bool hidpi = choice ? choice->request_hidpi : true;
    const auto answer = co_await library_.ask<call::session_set_display_resolution>(
        session_.session(), display, request.width, request.height, request.restore, hidpi, request.number);
    if (answer.error && is_pending() && count == requests_) finish(ResolutionOutcome::Refused);
}

void DisplayResolutionRequestTracker::handle_report(const bridge::SupportedResolutions& report) {
    report_ = report;
    const auto outcome = request_ ? settle_display_resolution_request(*request_, report) : std::nullopt;
    if (outcome) return finish(*outcome);
    Q_EMIT changed();
}

void DisplayResolutionRequestTracker::finish(ResolutionOutcome outcome) {
    timer_.stop();
    request_.reset();
    outcome_ = outcome;
    Q_EMIT changed();
}

}  // namespace quillomar::app

#include "app/core/session/session_video_options.h"

#include <cmath>

#include "app/core/common/coroutine.h"
#include "client/bridge/calls.h"

namespace quillomar::app {
namespace {

/// Compares what is sent to the host: the ratio is sent in thousandths, and the codec isn't part of these
/// options.
bool video_options_equal(const bridge::VideoOptions& one, const bridge::VideoOptions& other) {
    const auto thousandths = [](double ratio) { return std::lround(ratio * 1000); };
    return one.quality_preset == other.quality_preset && one.max_long_edge == other.max_long_edge &&
           thousandths(one.custom_ratio) == thousandths(other.custom_ratio);
}

}  // namespace

SessionVideoOptions::SessionVideoOptions(Library& library, const LiveSession& session)
    : library_(library), session_(session) {
    connect(&session, &LiveSession::user_returned, this, [this] { apply_video_options(true); });
    connect(&session, &LiveSession::renewed, this, &SessionVideoOptions::reset);
    // Deferred until after the view's first layout, which determines the size to request.
    QMetaObject::invokeMethod(this, [this] { apply_video_options(); }, Qt::QueuedConnection);
}

void SessionVideoOptions::set_quality_preset(bridge::QualityPresetDto preset) {
    preset_ = preset;
    Q_EMIT changed();
    apply_video_options();
}

void SessionVideoOptions::set_bitrate_factor(double factor) {
    preset_ = bridge::QualityPresetDto::Custom;
    bitrate_factor_ = factor;
    Q_EMIT changed();
}

void SessionVideoOptions::set_max_dimension(int dimension) {
    const int before = std::exchange(max_dimension_, dimension);
    if (before != 0 && before != dimension) apply_video_options();
}

bridge::VideoOptions SessionVideoOptions::current_options() const {
    return {.quality_preset = preset_, .custom_ratio = bitrate_factor_, .max_long_edge = max_dimension_};
}

/// The new session doesn't know the options of the old one.
void SessionVideoOptions::reset() {
    acknowledged_.reset();
    in_flight_ = reapply_pending_ = reapply_forced_ = false;
    apply_video_options();
}

QFuture<void> SessionVideoOptions::apply_video_options(bool forced) {
    if (session_.is_ending()) co_return;
    if (in_flight_) {
        reapply_pending_ = true;
        reapply_forced_ |= forced;
        co_return;
    }
    const bridge::VideoOptions request = current_options();
    if (!forced && acknowledged_ && video_options_equal(request, *acknowledged_)) co_return;
    in_flight_ = true;
    const std::int64_t session = session_.session();
    const auto answer = co_await library_.ask<call::session_apply_video_options>(session, request);
    if (session != session_.session() || session_.is_ending()) co_return;
    in_flight_ = false;
    acknowledged_ = request;
    if (answer.error) {
        acknowledged_.reset();
        Q_EMIT refused(QString::fromStdString(answer.error->message));
    }
    if (std::exchange(reapply_pending_, false)) apply_video_options(std::exchange(reapply_forced_, false));
}

}  // namespace quillomar::app

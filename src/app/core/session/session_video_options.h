#pragma once

#include <QFuture>
#include <QObject>
#include <optional>

#include "app/core/common/library.h"
#include "app/core/session/live_session.h"
#include "client/bridge/session_records.h"

namespace quillomar::app {

/// Requests video in the selected quality and size from a session's host.
class SessionVideoOptions : public QObject {
    Q_OBJECT
 public:
    SessionVideoOptions(Library& library, const LiveSession& session);

    bridge::QualityPresetDto quality_preset() const { return preset_; }
    void set_quality_preset(bridge::QualityPresetDto preset);

    /// Applies if the preset is `Custom`, which set_bitrate_factor() selects. The new factor isn't sent until
    /// apply_video_options() is called, so that a slider can be dragged.
    double bitrate_factor() const { return bitrate_factor_; }
    void set_bitrate_factor(double factor);

    /// Sets the longer side of the video frames.
    void set_max_dimension(int dimension);

    /// Sends the options to the host if they have changed, or if `forced`. Changes during a request are sent
    /// after it, in a single further request.
    QFuture<void> apply_video_options(bool forced = false);

 Q_SIGNALS:
    void changed();
    void refused(const QString& why);

 private:
    bridge::VideoOptions current_options() const;
    void reset();

    Library& library_;
    const LiveSession& session_;
    bridge::QualityPresetDto preset_ = bridge::QualityPresetDto::Best;
    double bitrate_factor_ = 0.67;
    int max_dimension_ = 0;
    std::optional<bridge::VideoOptions> acknowledged_;
    bool in_flight_ = false;
    bool reapply_pending_ = false;
    bool reapply_forced_ = false;
};

}  // namespace quillomar::app

#pragma once

#include <QFuture>
#include <QObject>
#include <optional>

#include "app/core/common/library.h"
#include "app/core/session/live_session.h"
#include "client/bridge/session_records.h"

namespace quillomar::app {

/// In which quality and size the host of a session is asked for pictures.
class SessionVideoOptions : public QObject {
    Q_OBJECT
 public:
    SessionVideoOptions(Library& library, const LiveSession& session);

    bridge::QualityPresetDto quality_preset() const { return preset_; }
    void set_quality_preset(bridge::QualityPresetDto preset);

    /// Counts while the preset is `Custom`, which it becomes with set_bitrate_factor(). While a slider is
    /// dragged nothing is asked for: call apply_video_options() at the end.
    double bitrate_factor() const { return bitrate_factor_; }
    void set_bitrate_factor(double factor);

    /// The longer side of the pictures.
    void set_max_dimension(int dimension);

    /// Tells the host, if there is anything new to it or if it is `forced`. What changes meanwhile is told
    /// afterwards, once.
    QFuture<void> apply_video_options(bool forced = false);

 Q_SIGNALS:
    void changed();
    void refused(const QString& why);

 private:
    bridge::VideoOptions wanted() const;
    void begin_anew();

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

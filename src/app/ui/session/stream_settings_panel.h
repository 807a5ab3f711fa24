#pragma once

#include <QWidget>

#include "app/core/app/app.h"

namespace quillomar::app {

class BitrateSlider;
class ResolutionPicker;
class SegmentedControl;

/// The settings for sending and showing the remote desktop. The panel is below the toolbar.
class StreamSettingsPanel : public QWidget {
    Q_OBJECT
 public:
    StreamSettingsPanel(App& app, RemoteSession& session);

    void set_compact(bool compact);

 Q_SIGNALS:
    void hide_pressed();

 private:
    void refresh();
    void offer_codecs(std::vector<std::optional<VideoCodec>> codecs);

    App& app_;
    RemoteSession& session_;
    ResolutionPicker* const resolution_;
    SegmentedControl *const transmit_, *const quality_, *const codec_, *const view_;
    BitrateSlider* const bitrate_;
    QWidget* const bitrate_row_;
    std::vector<std::optional<VideoCodec>> codecs_;  ///< options in `codec_`
};

}  // namespace quillomar::app

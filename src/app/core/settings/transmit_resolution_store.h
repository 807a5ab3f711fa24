#pragma once

#include <QObject>

#include "app/core/common/settings_file.h"

namespace quillomar::app {

/// Auto: the video has the view's resolution. Native: it has the remote display's full resolution.
enum class TransmitResolutionMode { Auto, Native };
constexpr auto json_texts(TransmitResolutionMode) {
    return std::to_array<base::JsonText<TransmitResolutionMode>>(
        {{"auto", TransmitResolutionMode::Auto}, {"native", TransmitResolutionMode::Native}});
}

/// The user's choice for all sessions.
class TransmitResolutionStore : public QObject {
    Q_OBJECT
 public:
    TransmitResolutionMode mode() const { return file_.get().mode; }
    void set_transmit_resolution_mode(TransmitResolutionMode mode);

 Q_SIGNALS:
    void changed();

 private:
    struct TransmitResolutionFile {
        TransmitResolutionMode mode = TransmitResolutionMode::Auto;
        JSON_RECORD(TransmitResolutionFile, or_default(mode))
    };

    SettingsFile<TransmitResolutionFile> file_{"transmit_resolution.json"};
};

}  // namespace quillomar::app

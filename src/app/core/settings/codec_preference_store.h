#pragma once

#include <QFuture>
#include <QObject>

#include "app/core/common/settings_file.h"
#include "app/core/settings/hardware_decode_support.h"
#include "base/video_codec.h"

namespace quillomar::app {

/// The codec that the person prefers; nothing: whichever suits. The client library uses it for sessions that
/// begin from then on; H.264 and H.265 are only for computers that decode them in hardware.
class CodecPreferenceStore : public QObject {
    Q_OBJECT
 public:
    CodecPreferenceStore(Library& library, HardwareDecodeSupport& hardware)
        : library_(library), hardware_(hardware) {
        connect(&hardware, &HardwareDecodeSupport::changed, this, &CodecPreferenceStore::changed);
    }

    std::optional<VideoCodec> choice() const { return choice_; }
    /// What there is to choose on this computer, the best first. What was chosen before stays in it until the
    /// hardware has had its say.
    std::vector<std::optional<VideoCodec>> offered() const;
    /// At the start: tells the client library what was chosen when the app ran last.
    void load_codec_preference();
    /// Becomes nothing if the hardware turns out not to decode it.
    QFuture<void> select_codec_choice(std::optional<VideoCodec> choice);

 Q_SIGNALS:
    void changed();

 private:
    struct CodecFile {
        std::int64_t codec = 0;
        JSON_RECORD(CodecFile, or_default(codec))
    };

    /// False when another choice came before this one could take effect.
    QFuture<bool> apply_codec_choice(std::optional<VideoCodec> choice);

    Library& library_;
    HardwareDecodeSupport& hardware_;
    SettingsFile<CodecFile> file_{"codec.json"};
    std::optional<VideoCodec> choice_;
    int choices_ = 0;  // so far
};

}  // namespace quillomar::app

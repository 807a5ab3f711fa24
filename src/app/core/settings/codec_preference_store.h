#pragma once

#include <QFuture>
#include <QObject>

#include "app/core/common/settings_file.h"
#include "app/core/settings/hardware_decode_support.h"
#include "base/video_codec.h"

namespace quillomar::app {

/// The video codec that the user prefers, or std::nullopt for an automatic choice. Applies to sessions that
/// start after a change. H.264 and H.265 require hardware decoding.
class CodecPreferenceStore : public QObject {
    Q_OBJECT
 public:
    CodecPreferenceStore(Library& library, HardwareDecodeSupport& hardware)
        : library_(library), hardware_(hardware) {
        connect(&hardware, &HardwareDecodeSupport::changed, this, &CodecPreferenceStore::changed);
    }

    std::optional<VideoCodec> choice() const { return choice_; }
    /// Returns the codecs to choose from on this computer, the best first. Includes the current choice until
    /// hardware support has been checked.
    std::vector<std::optional<VideoCodec>> offered() const;
    /// Passes the stored choice to the client library. Call it at startup.
    void load_codec_preference();
    /// The choice is reset if the hardware can't decode this codec.
    QFuture<void> select_codec_choice(std::optional<VideoCodec> choice);

 Q_SIGNALS:
    void changed();

 private:
    struct CodecFile {
        std::int64_t codec = 0;
        JSON_RECORD(CodecFile, or_default(codec))
    };

    /// Returns false if another choice was made in the meantime.
    QFuture<bool> apply_codec_choice(std::optional<VideoCodec> choice);

    Library& library_;
    HardwareDecodeSupport& hardware_;
    SettingsFile<CodecFile> file_{"codec.json"};
    std::optional<VideoCodec> choice_;
    int choices_ = 0;  // number of choices so far
};

}  // namespace quillomar::app

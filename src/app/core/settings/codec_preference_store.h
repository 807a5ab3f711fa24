#pragma once

#include <QFuture>
#include <QObject>

#include "app/core/common/settings_file.h"
#include "app/core/settings/hardware_decode_support.h"

namespace quillomar::app {

/// By the numbers that the client library and codec.json know them by.
enum class CodecChoice : std::int32_t { Auto = 0, H264 = 1, Vp9 = 2, Vp8 = 3, H265 = 5 };

/// The codec that the person prefers. The client library uses it for sessions that begin from then on; H.264
/// and H.265 are only for computers that decode them in hardware.
class CodecPreferenceStore : public QObject {
    Q_OBJECT
 public:
    CodecPreferenceStore(Library& library, HardwareDecodeSupport& hardware)
        : library_(library), hardware_(hardware) {}

    CodecChoice choice() const { return choice_; }
    /// At the start: tells the client library what was chosen when the app ran last.
    void load_codec_preference();
    /// Becomes `Auto` if the hardware turns out not to decode it.
    QFuture<void> select_codec_choice(CodecChoice choice);

 Q_SIGNALS:
    void changed();

 private:
    struct CodecFile {
        std::int64_t codec = 0;
        JSON_RECORD(CodecFile, or_default(codec))
    };

    /// False when another choice came before this one could take effect.
    QFuture<bool> apply_codec_choice(CodecChoice choice);

    Library& library_;
    HardwareDecodeSupport& hardware_;
    SettingsFile<CodecFile> file_{"codec.json"};
    CodecChoice choice_ = CodecChoice::Auto;
    int choices_ = 0;  // so far
};

}  // namespace quillomar::app

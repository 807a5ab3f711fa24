#pragma once

#include <QFuture>
#include <QObject>
#include <optional>

#include "app/core/common/library.h"

namespace quillomar::app {

struct HardwareDecodeResult {
    bool h264_supported = false;
    bool h265_supported = false;
};

/// What this computer decodes in hardware. That takes the client library a while to find out, and is asked
/// once.
class HardwareDecodeSupport : public QObject {
    Q_OBJECT
 public:
    explicit HardwareDecodeSupport(Library& library) : library_(library) {}

    /// Nothing until the probe has ended.
    const std::optional<HardwareDecodeResult>& result() const { return result_; }
    QFuture<HardwareDecodeResult> probe_hardware_decode_once();

 Q_SIGNALS:
    void changed();

 private:
    QFuture<HardwareDecodeResult> probe();

    Library& library_;
    std::optional<HardwareDecodeResult> result_;
    std::optional<QFuture<HardwareDecodeResult>> probe_;
};

}  // namespace quillomar::app

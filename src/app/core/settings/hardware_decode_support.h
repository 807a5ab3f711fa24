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

/// Finds out which codecs this computer can decode in hardware. The client library is asked only once,
/// because the check takes a while.
class HardwareDecodeSupport : public QObject {
    Q_OBJECT
 public:
    explicit HardwareDecodeSupport(Library& library) : library_(library) {}

    /// Returns std::nullopt until the check has finished.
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

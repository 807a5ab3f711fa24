#include "app/core/settings/hardware_decode_support.h"

#include "app/core/common/coroutine.h"
#include "client/bridge/calls.h"

namespace quillomar::app {

QFuture<HardwareDecodeResult> HardwareDecodeSupport::probe_hardware_decode_once() {
    if (!probe_) probe_ = probe();
    return *probe_;
}

QFuture<HardwareDecodeResult> HardwareDecodeSupport::probe() {
    const auto h264 = co_await library_.ask<call::hardware_h264_supported>();
    const auto h265 = co_await library_.ask<call::hardware_h265_supported>();
    result_ = HardwareDecodeResult{h264.value_or(false), h265.value_or(false)};
    Q_EMIT changed();
    co_return *result_;
}

}  // namespace quillomar::app

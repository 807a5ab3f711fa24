#include "app/core/settings/codec_preference_store.h"

#include "app/core/common/coroutine.h"
#include "client/bridge/calls.h"

namespace quillomar::app {
namespace {

CodecChoice choice_of(std::int64_t code) {
    using enum CodecChoice;
    for (const CodecChoice choice : {H264, Vp9, Vp8, H265}) {
        if (code == static_cast<std::int64_t>(choice)) return choice;
    }
    return Auto;
}

bool is_supported(CodecChoice choice, const HardwareDecodeResult& hardware) {
    return choice == CodecChoice::H264 ? hardware.h264_supported : hardware.h265_supported;
}

}  // namespace

void CodecPreferenceStore::load_codec_preference() { apply_codec_choice(choice_of(file_.get().codec)); }

QFuture<void> CodecPreferenceStore::select_codec_choice(CodecChoice choice) {
    const bool applied = co_await apply_codec_choice(choice);
    if (applied) file_.set({static_cast<std::int64_t>(choice_)});
}

QFuture<bool> CodecPreferenceStore::apply_codec_choice(CodecChoice choice) {
    const int number = ++choices_;
    choice_ = choice;
    Q_EMIT changed();
    if (choice == CodecChoice::H264 || choice == CodecChoice::H265) {
        const auto hardware = co_await hardware_.probe_hardware_decode_once();
        if (number != choices_) co_return false;
        if (!is_supported(choice, hardware)) {
            choice_ = CodecChoice::Auto;
            Q_EMIT changed();
        }
    }
    library_.ask<call::set_codec_preference>(static_cast<std::int32_t>(choice_));
    co_return true;
}

}  // namespace quillomar::app

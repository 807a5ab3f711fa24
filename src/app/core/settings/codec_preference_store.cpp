#include "app/core/settings/codec_preference_store.h"

#include "app/core/common/coroutine.h"
#include "client/bridge/calls.h"

namespace quillomar::app {
namespace {

using Choice = std::optional<VideoCodec>;

constexpr Choice kChoices[] = {{}, VideoCodec::H265, VideoCodec::H264, VideoCodec::Vp9, VideoCodec::Vp8};

Choice choice_of(std::int64_t number) {
    const auto* const choice = std::ranges::find(kChoices, number, bridge::preference_number);
    return choice == std::end(kChoices) ? Choice() : *choice;
}

bool is_supported(Choice choice, const HardwareDecodeResult& hardware) {
    if (choice == VideoCodec::H265) return hardware.h265_supported;
    return choice != VideoCodec::H264 || hardware.h264_supported;
}

}  // namespace

std::vector<Choice> CodecPreferenceStore::offered() const {
    const auto hardware = hardware_.result().value_or(HardwareDecodeResult());
    std::vector<Choice> offered;
    std::ranges::copy_if(kChoices, std::back_inserter(offered),
                         [&](Choice choice) { return choice == choice_ || is_supported(choice, hardware); });
    return offered;
}

void CodecPreferenceStore::load_codec_preference() { apply_codec_choice(choice_of(file_.get().codec)); }

QFuture<void> CodecPreferenceStore::select_codec_choice(Choice choice) {
    const bool applied = co_await apply_codec_choice(choice);
    if (applied) file_.set({bridge::preference_number(choice_)});
}

QFuture<bool> CodecPreferenceStore::apply_codec_choice(Choice choice) {
    const int number = ++choices_;
    choice_ = choice;
    Q_EMIT changed();
    if (!is_supported(choice, {})) {
        const auto hardware = co_await hardware_.probe_hardware_decode_once();
        if (number != choices_) co_return false;
        if (!is_supported(choice, hardware)) {
            choice_.reset();
            Q_EMIT changed();
        }
    }
    (void)library_.ask<call::set_codec_preference>(bridge::preference_number(choice_));
    co_return true;
}

}  // namespace quillomar::app

#include "client/bridge/session_status_calls.h"

#include "client/audio/audio_lifecycle.h"
#include "client/bridge/open_sessions.h"
#include "client/bridge/relay_status.h"
#include "client/bridge/saturated.h"
#include "client/video/codec_choice.h"
#include "client/video/decode_job.h"

namespace quillomar::client::bridge {
namespace {

constexpr std::string_view kKeyExchange = "X25519+ML-KEM-768";

std::int64_t from_core(Duration duration) { return duration / 1us; }

std::string from_core(AudioState state) {
    switch (state) {
        case AudioState::NotStarted: return "not_started";
        case AudioState::Playing: return "playing";
        case AudioState::Interrupted: return "interrupted";
        case AudioState::Disabled: return "disabled";
        case AudioState::Paused: return "paused";
        case AudioState::Closed: return "closed";
    }
    return "";
}

AudioReceiveStats from_core(const AudioStatus& audio) {
    const auto count = [&](AudioCount what) { return saturated(audio.count(what)); };
    return {.state = from_core(audio.state),
            .error_text = audio.text,
            .info_text = AudioLifecycle::instance().note(),
            .device_name = audio.output,
            .sample_rate = audio.sample_rate,
            .channels = saturated(audio.channels),
            .packets_received = count(AudioCount::PacketsReceived),
            .packets_gated = count(AudioCount::PacketsAccepted),
            .packets_dropped = count(AudioCount::PacketsQueueFull),
            .packets_decoded = count(AudioCount::PacketsDecoded),
            .decode_errors = count(AudioCount::DecodeErrors),
            .overflows = count(AudioCount::SamplesOverflowed),
            .clipped = count(AudioCount::SamplesClamped),
            .frames_played = count(AudioCount::FramesPlayed),
            .underruns = count(AudioCount::Underruns),
            .callbacks = count(AudioCount::RenderCallbacks),
            .stream_errors = count(AudioCount::StreamErrors),
            .open_attempts = count(AudioCount::OpenAttempts),
            .reopens = count(AudioCount::Reopens)};
}

}  // namespace

VideoReceiveStats session_stats(std::int64_t session_id) {
    const auto session = OpenSessions::instance().find(session_id);
    if (!session) return {};
    const VideoRuntimeStats video = (*session)->video_runtime_stats();
    const VideoCounts& counts = video.counts;
    return {.frames_decoded = saturated(counts.frames_decoded),
            .fps = video.decoded_fps,
            .packets_received = saturated(counts.packets_received),
            .codec = std::string(counts.codec ? codec_name(*counts.codec) : "—"),
            .width = saturated(counts.width),
            .height = saturated(counts.height),
            .bytes_received = saturated(counts.bytes_received),
            .frames_in_progress = saturated(video.frames_in_progress),
            .chunks_in_progress = saturated(video.chunks_in_progress),
            .rx_kbps = video.bitrate_kbps,
            .loss_percent = video.loss_percent,
            .repair_messages = saturated(counts.repair_messages),
            .repair_chunks = saturated(counts.repair_requested_chunks),
            .decode_us = from_core(counts.last_decode_time),
            .decode_avg_us = from_core(video.mean_decode_time),
            .decoder_total_us = from_core(counts.smoothed_decode_time),
            .latency_us = from_core(counts.round_trip.value_or(Duration::zero()) / 2),
            .queue_len = saturated(video.decode_queue),
            .queue_cap = kDecodeJobs,
            .frames_incomplete = saturated(counts.frames_incomplete),
            .frames_superseded = saturated(counts.frames_superseded),
            .frames_received = saturated(counts.frames_assembled),
            .drops_key_wait = saturated(counts.dropped_awaiting_keyframe),
            .drops_queue_full = saturated(counts.dropped_queue_full),
            .frames_to_display = saturated(counts.frames_delivered),
            .frames_late = saturated(counts.gate.dropped),
            .gaps_held = saturated(counts.gate.held),
            .gaps_gave_up = saturated(counts.gate.give_ups),
            .decoder_issues = saturated(counts.decoder_issues),
            .decoder_issue = counts.last_decoder_issue,
            .audio = from_core((*session)->audio_status()),
            .last_heard_ms = (*session)->link_status().since_last_downlink / 1ms};
}

std::int32_t session_stats_shape_v2() { return 2; }
VideoReceiveStats video_receive_stats_default() { return {}; }
AudioReceiveStats audio_receive_stats_default() { return {}; }

std::optional<std::string> session_crypto(std::int64_t session_id) {
    if (!OpenSessions::instance().find(session_id)) return std::nullopt;
    return std::string(kKeyExchange);
}

std::optional<std::string> quillomar_get_session_crypto() {
    if (OpenSessions::instance().empty()) return std::nullopt;
    return std::string(kKeyExchange);
}

std::optional<std::string> session_pop_info(std::int64_t session_id) {
    const auto session = OpenSessions::instance().find(session_id);
    if (!session || !(*session)->selected_pop()) return std::nullopt;
    return pop_label(*(*session)->selected_pop());
}

std::optional<std::uint32_t> session_pop_rtt_ms(std::int64_t session_id) {
    const auto session = OpenSessions::instance().find(session_id);
    if (!session || !(*session)->selected_pop()) return std::nullopt;
    return pop_rtt_ms(*(*session)->selected_pop());
}

}  // namespace quillomar::client::bridge

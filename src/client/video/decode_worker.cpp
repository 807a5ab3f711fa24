/*
 * Decodes a session's video on a thread of its own: takes jobs from one queue, feeds them to the
 * current decoder and puts pictures and problems into the results queue. For each job,
 * prepare_for() first settles whether the frame may be fed, which can mean a switch of codec, a
 * fallback to VP9 or a wait for a keyframe. The outcome then goes to on_picture() or on_error().
 * Decoders after the first come from DecoderFactory::build(), so switches, fallbacks and
 * replacements share one limit. The worker's state has no lock because only the decode thread uses
 * it.
 */
#include "client/video/decode_worker.h"

#include <algorithm>

#include "base/thread.h"
#include "transport/connection_diagnostics.h"

namespace quillomar::client {
namespace {

using namespace decode_result;

constexpr std::uint32_t kMaxFramesWithoutOutput = 90;
/// A decoder that fails with this many keyframes in a row is replaced. libvpx loses a buffer with each frame
/// that it rejects, until none is left.
constexpr std::uint32_t kMaxFailedKeyframes = 3;

// Availability is checked first so that a missing codec yields Unsupported, which
// DecoderFactory::build() doesn't charge to its budget.
std::expected<WorkerDecoder, DecoderCreationError> decoder_for(
    VideoCodec codec, const std::shared_ptr<codec::DecoderBindBudget>& rebuilds) {
    if (!codec::decoder_available(codec)) return fail(DecoderCreationError::Unsupported);
    auto decoder = codec::create_decoder(codec, rebuilds);
    if (!decoder) return fail(DecoderCreationError::ConstructionFailed);
    return *std::move(decoder);
}

void run_decode_worker(DecodeJobs& jobs, const std::shared_ptr<DecodedFrameResults>& results) {
    // This decoder is created outside the factory and without `rebuilds`, so it uses up neither
    // budget.
    auto first = codec::create_decoder(VideoCodec::Vp9);
    if (!first) {
        transport::diagnostic_event("[09]", "decode_worker_init_failed",
                                    {{"error", codec::message(first.error())}});
        return jobs.close();
    }
    // CreateDecoder is a copyable std::function. The shared pointer makes its copies draw on the
    // same budget.
    auto create = [rebuilds = std::make_shared<codec::DecoderBindBudget>()](VideoCodec codec) {
        return decoder_for(codec, rebuilds);
    };
    DecodeWorker worker(*std::move(first), create, results);
    while (auto job = jobs.recv()) {
        if (jobs.closed()) return;  // the remaining frames won't be shown
        worker.decode(*std::move(job), base::monotonic_now());
    }
}

bool is_h26x(VideoCodec codec) { return codec == VideoCodec::H264 || codec == VideoCodec::H265; }

// Zero counts as undeclared and gives about 30 frames a second. Other values are limited: 10,000
// us becomes 16 ms, and 100,000 us becomes 50 ms.
Duration frame_interval(std::uint32_t declared_us) {
    if (declared_us == 0) return 33'333us;
    return std::clamp<Duration>(std::chrono::microseconds(declared_us), 16ms, 50ms);
}

}  // namespace

// A failed construction is charged like a success, but an unsupported codec isn't. switch_to()
// tries again with each frame of such a codec, and charging that would soon leave no room for a
// usable decoder.
std::expected<WorkerDecoder, DecoderCreationError> DecoderFactory::build(VideoCodec codec, Instant now) {
    if (!budget_.has_room_at(now)) return fail(DecoderCreationError::RateLimited);
    auto decoder = create_(codec);
    if (decoder || decoder.error() != DecoderCreationError::Unsupported) budget_.try_charge_at(now);
    return decoder;
}

void DecodeWorker::decode(DecodeJob job, Instant now) {
    if (!prepare_for(job.frame, now)) return;
    // Counted before decoding, because on_error() takes the count back if the decoder was refused.
    ++fed_;
    // `now` is older than this: prepare_for() may have built a decoder since, which mustn't count
    // as decoding time.
    const Instant start = base::monotonic_now();
    auto picture = decoder_->decode(job.frame.encoded());
    if (!picture) return on_error(picture.error(), job.frame.keyframe, now);
    awaiting_keyframe_ = false;
    failed_keyframes_ = 0;
    // Success without a picture means that the decoder took the frame but has nothing to show yet.
    if (*picture) on_picture(**std::move(picture), std::move(job), base::monotonic_now() - start);
}

/// Returns false if the frame can't be decoded.
bool DecodeWorker::prepare_for(const protocol::AssembledVideoFrame& frame, Instant now) {
    if (frame.codec != codec_) {
        // If the switch fails, codec_ keeps its old value, so the next frame in the new codec
        // tries again.
        if (!switch_to(frame.codec, now)) return false;
    } else if (fallback_pending_) {
        // The frame is still in the abandoned codec, so it is dropped even if the VP9 decoder can
        // now be created.
        fall_back_to_vp9(now);
        return false;
    }
    // The first 90 frames are fed, and the 91st triggers the fallback. If that can't be done at
    // once, fallback_pending_ catches the next frame above, so the report isn't repeated.
    if (never_produced_output() && fed_ >= kMaxFramesWithoutOutput) {
        report(CodecUnusable{"no picture within budget", codec_});
        fall_back_to_vp9(now);
        return false;
    }
    // Must come before record_fed(), or the monitor would count frames that the decoder never
    // gets.
    if (awaiting_keyframe_ && !frame.keyframe) return false;
    if (!is_h26x(codec_)) return true;
    const auto failure = monitor_.record_fed(now);
    if (!failure) return true;
    report(DecoderFailing{*failure, codec_, width_, height_});
    replace_decoder(now);
    // A new decoder lacks the earlier frames that this one refers to. A keyframe needs none and
    // can be fed right away.
    if (!frame.keyframe) awaiting_keyframe_ = true;
    return frame.keyframe;
}

bool DecodeWorker::switch_to(VideoCodec codec, Instant now) {
    auto decoder = decoder_factory_.build(codec, now);
    if (decoder) {
        install(*std::move(decoder), codec);
        return true;
    }
    if (decoder.error() == DecoderCreationError::ConstructionFailed)
        report(DecoderEvent{"decoder-switch-failed"});
    if (decoder.error() == DecoderCreationError::RateLimited) report(KeyframeNeeded{"decoder-rate-limited"});
    return false;
}

void DecodeWorker::fall_back_to_vp9(Instant now) {
    auto decoder = decoder_factory_.build(VideoCodec::Vp9, now);
    fallback_pending_ = !decoder;
    if (decoder) install(*std::move(decoder), VideoCodec::Vp9);
}

void DecodeWorker::install(WorkerDecoder decoder, VideoCodec codec) {
    decoder_ = std::move(decoder);
    codec_ = codec;
    monitor_.codec_switched(codec);
    fed_ = 0;
    awaiting_keyframe_ = false;
    fallback_pending_ = false;
}

/// Creates a new decoder for the same codec. Keeps the old one and returns the reason if that fails.
std::optional<DecoderCreationError> DecodeWorker::replace_decoder(Instant now) {
    auto decoder = decoder_factory_.build(codec_, now);
    if (!decoder) return decoder.error();
    decoder_ = *std::move(decoder);
    fed_ = 0;
    return std::nullopt;
}

// VP9 is exempt because it is the codec to fall back to.
bool DecodeWorker::never_produced_output() const {
    return codec_ != VideoCodec::Vp9 && !monitor_.has_output();
}

void DecodeWorker::on_picture(codec::DecodedFrame picture, DecodeJob job, Duration decode_duration) {
    // Kept for DecoderFailing, which is reported when there is no current picture to take the size
    // from.
    width_ = picture.width;
    height_ = picture.height;
    monitor_.output_arrived();
    report(Picture{{.picture = std::move(picture),
                    .frame_id = job.frame.frame_id,
                    .captured_us = job.frame.frame_stamp,
                    .context = std::move(job.context),
                    .frame_interval = frame_interval(job.frame.frame_duration_us),
                    .decode_duration = decode_duration}});
}

void DecodeWorker::on_error(const codec::CodecError& error, bool keyframe, Instant now) {
    // The refused frame is taken out of both counts, so that refusals don't bring the codec closer
    // to its limit of 90 frames.
    if (codec::is_bind_refusal(error)) {
        if (is_h26x(codec_)) monitor_.undo_record_fed();
        --fed_;
        return report(KeyframeNeeded{"decode-failed"});
    }
    monitor_.error_counted();
    if (std::holds_alternative<codec::codec_error::DecodeFailed>(error)) {
        // Only keyframes count, as other frames can fail merely because an earlier one is missing.
        // replace_decoder() returns nothing on success, hence the negation. If it fails, the count
        // stays at three or more and the next failed keyframe tries again.
        if (keyframe && ++failed_keyframes_ >= kMaxFailedKeyframes && !replace_decoder(now))
            failed_keyframes_ = 0;
        return report(KeyframeNeeded{"decode-failed"});
    }
    if (never_produced_output()) {
        report(CodecUnusable{"errored before producing any picture", codec_});
        fall_back_to_vp9(now);
        // On success the returned optional is empty, which doesn't equal RateLimited, so the last
        // branch is taken.
        report(DecoderEvent{"codec-fallback"});
    } else if (replace_decoder(now) == DecoderCreationError::RateLimited) {
        report(KeyframeNeeded{"decoder-rate-limited"});
    } else {
        report(DecoderEvent{"decode-reset"});
    }
    awaiting_keyframe_ = false;
}

Outcome<transport::ConnectError> spawn_decode_worker(std::shared_ptr<DecodeJobs> jobs,
                                                     std::shared_ptr<DecodedFrameResults> results) {
    // The thread is detached, so its lambda shares ownership of both queues and keeps them alive
    // until the worker ends.
    auto thread = base::Thread::start(
        "quillomar-decode",
        [jobs = std::move(jobs), results = std::move(results)] { run_decode_worker(*jobs, results); });
    if (!thread) return fail(transport::connect_error::Io{thread.error()});
    thread->detach();
    return {};
}

}  // namespace quillomar::client

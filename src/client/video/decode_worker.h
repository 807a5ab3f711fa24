#pragma once

#include <functional>
#include <memory>

#include "client/video/decode_job.h"
#include "codec/bind_budget.h"
#include "transport/connect_error.h"

namespace quillomar::client {

enum class DecoderCreationError : std::uint8_t {
    Unsupported,  ///< not available on this computer
    ConstructionFailed,
    RateLimited,  ///< too many were created recently
};
using WorkerDecoder = std::unique_ptr<codec::VideoDecoder>;
using CreateDecoder = std::function<std::expected<WorkerDecoder, DecoderCreationError>(VideoCodec)>;

/// Creates the worker's decoders. Limits how many are created within ten seconds.
class DecoderFactory {
 public:
    explicit DecoderFactory(CreateDecoder create) : create_(std::move(create)) {}

    std::expected<WorkerDecoder, DecoderCreationError> build(VideoCodec codec, Instant now);

 private:
    CreateDecoder create_;
    codec::DecoderBindBudget budget_;
};

/// Decodes the video of a session. Falls back to VP9 if a codec never produces a frame. Replaces a decoder
/// that stops producing frames.
class DecodeWorker {
 public:
    /// `decoder` is for VP9, the codec with which every session starts.
    DecodeWorker(WorkerDecoder decoder, CreateDecoder create, std::shared_ptr<DecodedFrameResults> results)
        : decoder_factory_(std::move(create)), decoder_(std::move(decoder)), results_(std::move(results)) {}

    void decode(DecodeJob job, Instant now);

 private:
    bool prepare_for(const protocol::AssembledVideoFrame& frame, Instant now);
    bool switch_to(VideoCodec codec, Instant now);
    void fall_back_to_vp9(Instant now);
    void install(WorkerDecoder decoder, VideoCodec codec);
    std::optional<DecoderCreationError> replace_decoder(Instant now);
    bool never_produced_output() const;
    void on_picture(codec::DecodedFrame picture, DecodeJob job, Duration decode_duration);
    void on_error(const codec::CodecError& error, bool keyframe, Instant now);
    void report(DecodedFrameResult result) { results_->try_send(std::move(result)); }

    DecoderFactory decoder_factory_;
    WorkerDecoder decoder_;
    std::shared_ptr<DecodedFrameResults> results_;

    VideoCodec codec_ = VideoCodec::Vp9;
    DecoderMonitor monitor_;
    std::uint32_t fed_ = 0;               ///< frames passed to the current decoder
    std::uint32_t failed_keyframes_ = 0;  ///< in a row
    bool awaiting_keyframe_ = false;
    bool fallback_pending_ = false;  ///< the VP9 decoder couldn't be created yet
    std::uint32_t width_ = 0;        ///< size of the last decoded frame
    std::uint32_t height_ = 0;
};

/// Starts the decode worker of a session. It ends when `jobs` is closed.
Outcome<transport::ConnectError> spawn_decode_worker(std::shared_ptr<DecodeJobs> jobs,
                                                     std::shared_ptr<DecodedFrameResults> results);

}  // namespace quillomar::client

#pragma once

#include <functional>
#include <memory>

#include "client/video/decode_job.h"
#include "codec/bind_budget.h"
#include "transport/connect_error.h"

namespace quillomar::client {

enum class NoDecoder : std::uint8_t {
    Unsupported,  ///< by this machine
    ConstructionFailed,
    NoRoom,  ///< too many were built a moment ago
};
using WorkerDecoder = std::unique_ptr<codec::VideoDecoder>;
using CreateDecoder = std::function<std::expected<WorkerDecoder, NoDecoder>(VideoCodec)>;

/// Builds the worker's decoders, a few in ten seconds at most.
class WorkerConstructions {
 public:
    explicit WorkerConstructions(CreateDecoder create) : create_(std::move(create)) {}

    std::expected<WorkerDecoder, NoDecoder> build(VideoCodec codec, Instant now);

 private:
    CreateDecoder create_;
    codec::DecoderBindBudget budget_;
};

/// Decodes a session's video with the decoder that the host's codec needs. A codec that never gives a picture
/// makes way for VP9, a decoder that stops giving them for a new one.
class DecodeWorker {
 public:
    /// `decoder`: for VP9, with which every session begins.
    DecodeWorker(WorkerDecoder decoder, CreateDecoder create, std::shared_ptr<DecodedFrameResults> results)
        : constructions_(std::move(create)), decoder_(std::move(decoder)), results_(std::move(results)) {}

    void decode(DecodeJob job, Instant now);

 private:
    bool prepare_for(const protocol::AssembledVideoFrame& frame, Instant now);
    bool switch_to(VideoCodec codec, Instant now);
    void fall_back_to_vp9(Instant now);
    void install(WorkerDecoder decoder, VideoCodec codec);
    std::optional<NoDecoder> replace_decoder(Instant now);
    bool never_gave_a_picture() const;
    void on_picture(codec::DecodedFrame picture, DecodeJob job, Duration decode_duration);
    void on_error(const codec::CodecError& error, bool keyframe, Instant now);
    void report(DecodedFrameResult result) { results_->try_send(std::move(result)); }

    WorkerConstructions constructions_;
    WorkerDecoder decoder_;
    std::shared_ptr<DecodedFrameResults> results_;

    VideoCodec codec_ = VideoCodec::Vp9;
    DecoderOutputWatch watch_;
    std::uint32_t fed_ = 0;               ///< frames that the current decoder got
    std::uint32_t failed_keyframes_ = 0;  ///< in a row
    bool awaiting_keyframe_ = false;
    bool fallback_pending_ = false;  ///< the VP9 decoder could not be built yet
    std::uint32_t width_ = 0;        ///< of the last picture
    std::uint32_t height_ = 0;
};

/// Starts the session's decode worker. It ends when the jobs are closed.
Outcome<transport::ConnectError> spawn_decode_worker(std::shared_ptr<DecodeJobs> jobs,
                                                     std::shared_ptr<DecodedFrameResults> results);

}  // namespace quillomar::client

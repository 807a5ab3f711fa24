#include "protocol/video/video_repair.h"

#include "base/result.h"

namespace quillomar::protocol {
namespace {

using namespace video_error;

constexpr std::uint8_t kSchemaVersion = 1;
constexpr std::size_t kHeaderLen = 2;
constexpr std::size_t kRequestLen = 15;

Outcome<VideoPayloadError> check_count(std::size_t count) {
    if (count == 0) return fail(VideoRepairEmpty{});
    if (count > VideoRepairNack::kMaxRequests) return fail(VideoRepairTooManyRequests{count});
    return {};
}

}  // namespace

std::expected<VideoRepairNack, VideoPayloadError> VideoRepairNack::decode(ByteView payload) {
    if (payload.size() < kHeaderLen) return fail(BufferTooSmall{});
    base::ByteReader reader(payload);
    if (std::uint8_t version = reader.u8(); version != kSchemaVersion)
        return fail(InvalidSchemaVersion{version});
    std::size_t count = reader.u8();
    TRY_DO(check_count(count));
    if (std::size_t expected = kHeaderLen + kRequestLen * count; payload.size() != expected) {
        return fail(VideoRepairBadLength{expected, payload.size()});
    }

    VideoRepairNack nack;
    nack.requests.resize(count);
    for (VideoRepairRequest& request : nack.requests) {
        request.frame_id = reader.u64();
        request.monitor_id = reader.u8();
        request.offset = reader.u32();
        request.length = reader.u16();
        if (request.length == 0) return fail(ChunkBytesZero{});
    }
    return nack;
}

std::expected<Bytes, VideoPayloadError> VideoRepairNack::encode() const {
    TRY_DO(check_count(requests.size()));
    Bytes out;
    out.reserve(kHeaderLen + kRequestLen * requests.size());
    base::ByteWriter writer(out);
    writer.u8(kSchemaVersion).u8(static_cast<std::uint8_t>(requests.size()));
    for (const VideoRepairRequest& request : requests) {
        if (request.length == 0) return fail(ChunkBytesZero{});
        writer.u64(request.frame_id).u8(request.monitor_id).u32(request.offset).u16(request.length);
    }
    return out;
}

}  // namespace quillomar::protocol

#include "protocol/video/video_assembly.h"

#include <algorithm>
#include <cstring>
#include <limits>

namespace quillomar::protocol {
namespace {

using namespace video_error;

/// Interval between requests for the same chunk, regardless of the round trip. Requests and repairs can get
/// lost, too, and the video freezes until the chunk arrives.
constexpr Duration kRequestInterval = 35ms;

}  // namespace

// Doesn't initialize the buffer, so memory is used only when data arrives. A malicious peer could announce
// large frames and send little data.
Assembly::Assembly(const VideoChunkPacket& opened_by)
    : header_(opened_by.header),
      keyframe_(opened_by.keyframe()),
      buffer_(std::make_unique_for_overwrite<std::uint8_t[]>(header_.coded_frame_bytes)) {
    chunks_.reserve(header_.coded_frame_bytes / VideoChunkPacket::kMaxDataLen + 1);
}

bool Assembly::agrees_with(const VideoChunkPacket& chunk) const {
    auto frame_of = [](const VideoChunkHeader& header) {
        return std::tie(header.coded_frame_bytes, header.codec, header.monitor_id, header.frame_stamp,
                        header.frame_duration_us, header.dependency_frame_id);
    };
    return frame_of(chunk.header) == frame_of(header_) && chunk.keyframe() == keyframe_;
}

Outcome<VideoPayloadError> Assembly::add(const VideoChunkPacket& chunk) {
    if (chunk.header.is_parity()) return add_parity(chunk);
    TRY_DO(add_data(chunk));
    return recover_missing_fec_chunks(chunk.header.offset);
}

/// Returns the first held chunk that begins at or after the offset.
std::vector<Assembly::HeldChunk>::iterator Assembly::first_from(std::uint32_t offset) {
    if (chunks_.empty() || chunks_.back().begin < offset) return chunks_.end();
    return std::lower_bound(chunks_.begin(), chunks_.end(), offset,
                            [](const HeldChunk& chunk, std::uint32_t at) { return chunk.begin < at; });
}

void Assembly::hold(std::uint32_t begin, std::uint32_t end) {
    auto next = first_from(begin);
    // The chunk splits a gap. Both parts keep the time of the last request.
    RequestTime requested_at = next == chunks_.end() ? end_requested_at_ : next->gap_requested_at;
    chunks_.insert(next, {begin, end, requested_at});
    received_bytes_ += end - begin;
}

Outcome<VideoPayloadError> Assembly::add_data(const VideoChunkPacket& chunk) {
    std::uint32_t begin = chunk.header.offset;
    std::uint32_t end = begin + chunk.header.chunk_bytes;
    std::uint8_t* place = buffer_.get() + begin;

    auto next = first_from(begin);
    if (next != chunks_.begin() && std::prev(next)->end > begin) {
        return fail(OverlappingChunk{begin, std::prev(next)->end});
    }
    if (next != chunks_.end() && next->begin == begin) {
        bool same = next->end == end && std::equal(chunk.data.begin(), chunk.data.end(), place);
        if (!same) return fail(DuplicateChunk{begin});
        return {};
    }
    if (next != chunks_.end() && next->begin < end) return fail(OverlappingChunk{begin, next->end});

    std::memcpy(place, chunk.data.data(), chunk.data.size());
    hold(begin, end);
    return {};
}

Outcome<VideoPayloadError> Assembly::add_parity(const VideoChunkPacket& chunk) {
    ++parity_count_;
    FecGroup group{chunk.header.offset, chunk.header.parity_group(), chunk.data};
    TRY(const std::vector<std::uint32_t> missing, missing_of(group));
    if (missing.empty()) return {};
    if (missing.size() == 1) {
        rebuild(group, missing.front());
        return recover_missing_fec_chunks(missing.front());
    }
    Bytes bytes(chunk.data.begin(), chunk.data.end());
    parity_bytes_ += bytes.size();
    group.parity = bytes;
    for (std::uint32_t begin : missing) awaited_.emplace(begin, parity_.size());
    parity_.push_back({std::move(bytes), group, missing.size()});
    return {};
}

/// Rebuilds missing chunks after a chunk has arrived. Looks at a parity chunk only once per chunk of its
/// group, so even a large number of them takes little time.
Outcome<VideoPayloadError> Assembly::recover_missing_fec_chunks(std::uint32_t arrived) {
    if (awaited_.empty()) return {};
    for (std::vector<std::uint32_t> recovered{arrived}; !recovered.empty() && !complete();) {
        const auto [first, last] = awaited_.equal_range(recovered.back());
        recovered.pop_back();
        for (auto at = first; at != last; at = awaited_.erase(at)) {
            WaitingParity& waiting = parity_[at->second];
            if (--waiting.missing != 1) continue;
            TRY(const std::vector<std::uint32_t> missing, missing_of(waiting.group));
            if (missing.empty()) continue;  // another parity chunk has rebuilt it already
            rebuild(waiting.group, missing.front());
            recovered.push_back(missing.front());
        }
    }
    return {};
}

std::uint32_t Assembly::end_of_member(const FecGroup& group, std::uint64_t begin) const {
    return static_cast<std::uint32_t>(
        std::min<std::uint64_t>(begin + group.parity.size(), header_.coded_frame_bytes));
}

/// Returns the offsets of the group's missing chunks.
std::expected<std::vector<std::uint32_t>, VideoPayloadError> Assembly::missing_of(const FecGroup& group) {
    std::vector<std::uint32_t> missing;
    for (std::size_t i = 0; i < group.size; ++i) {
        std::uint64_t member = group.offset + i * group.parity.size();
        if (member >= header_.coded_frame_bytes) return fail(FecParityInvalidGroup{});
        auto begin = static_cast<std::uint32_t>(member);
        std::uint32_t end = end_of_member(group, begin);
        auto next = first_from(begin);
        if (next != chunks_.end() && next->begin == begin) {
            if (next->end != end) return fail(FecParityInvalidGroup{});
            continue;
        }
        bool overlaps = (next != chunks_.begin() && std::prev(next)->end > begin) ||
                        (next != chunks_.end() && next->begin < end);
        if (overlaps) return fail(FecParityInvalidGroup{});
        missing.push_back(begin);
    }
    return missing;
}

/// Rebuilds the only missing chunk of a group from the parity and the other chunks.
void Assembly::rebuild(const FecGroup& group, std::uint32_t missing) {
    std::uint32_t end = end_of_member(group, missing);
    std::span<std::uint8_t> rebuilt(buffer_.get() + missing, end - missing);
    std::memcpy(rebuilt.data(), group.parity.data(), rebuilt.size());
    for (std::size_t i = 0; i < group.size; ++i) {
        auto member = static_cast<std::uint32_t>(group.offset + i * group.parity.size());
        if (member == missing) continue;
        std::size_t length = std::min<std::size_t>(end_of_member(group, member) - member, rebuilt.size());
        xor_into(rebuilt, {buffer_.get() + member, length});
    }
    hold(missing, end);
}

bool MissingRanges::take(RequestTime& requested_at, std::size_t length) {
    if (full() || (requested_at && now - *requested_at < kRequestInterval)) return false;
    if (!requested_at)
        new_chunks += (length + VideoChunkPacket::kMaxDataLen - 1) / VideoChunkPacket::kMaxDataLen;
    requested_at = now;
    return true;
}

void Assembly::list_missing(bool with_end, MissingRanges& ranges) {
    std::uint32_t held_end = chunks_.empty() ? 0 : chunks_.back().end;
    if (received_bytes_ < held_end) {
        std::uint32_t position = 0;
        for (HeldChunk& chunk : chunks_) {
            request_range(position, chunk.begin, chunk.gap_requested_at, ranges);
            position = chunk.end;
        }
    }
    if (with_end) request_range(held_end, header_.coded_frame_bytes, end_requested_at_, ranges);
}

void Assembly::request_range(std::uint32_t begin, std::uint32_t end, RequestTime& requested_at,
                             MissingRanges& ranges) const {
    if (begin == end || !ranges.take(requested_at, end - begin)) return;
    while (begin < end && !ranges.full()) {
        auto length = static_cast<std::uint16_t>(
            std::min<std::uint32_t>(end - begin, std::numeric_limits<std::uint16_t>::max()));
        ranges.requests.push_back({header_.frame_id, header_.monitor_id, begin, length});
        begin += length;
    }
}

AssembledVideoFrame Assembly::take() {
    return {header_.frame_id,
            header_.frame_stamp,
            header_.dependency_frame_id,
            header_.frame_duration_us,
            keyframe_,
            header_.monitor_id,
            header_.codec,
            header_.coded_frame_bytes,
            std::move(buffer_)};
}

}  // namespace quillomar::protocol

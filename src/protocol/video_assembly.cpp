#include "protocol/video_assembly.h"

#include <algorithm>
#include <cstring>
#include <limits>

namespace quillomar::protocol {
namespace {

using namespace video_error;

}  // namespace

// The buffer starts without content: a peer may announce a large frame and send little of it, and memory that
// was never written costs nothing.
Assembly::Assembly(const VideoChunkPacket& opened_by, std::uint64_t first_seen_us)
    : header_(opened_by.header),
      keyframe_(opened_by.keyframe()),
      first_seen_us_(first_seen_us),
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
    return recover_missing_fec_chunks();
}

/// The first held chunk that begins at the offset or behind it.
std::vector<Assembly::HeldChunk>::iterator Assembly::first_from(std::uint32_t offset) {
    if (chunks_.empty() || chunks_.back().begin < offset) return chunks_.end();
    return std::lower_bound(chunks_.begin(), chunks_.end(), offset,
                            [](const HeldChunk& chunk, std::uint32_t at) { return chunk.begin < at; });
}

void Assembly::hold(std::uint32_t begin, std::uint32_t end) {
    auto next = first_from(begin);
    // The chunk splits a gap; both halves remember when it was asked for.
    Asked asked = next == chunks_.end() ? end_asked_ : next->gap_before_asked;
    chunks_.insert(next, {begin, end, asked});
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
    TRY(bool spent, recover_from(chunk.header.offset, chunk.header.parity_group(), chunk.data));
    if (spent) return recover_missing_fec_chunks();
    parity_.push_back(
        {chunk.header.offset, chunk.header.parity_group(), Bytes(chunk.data.begin(), chunk.data.end())});
    return {};
}

Outcome<VideoPayloadError> Assembly::recover_missing_fec_chunks() {
    for (std::size_t i = 0; i < parity_.size() && !complete();) {
        auto spent = recover_from(parity_[i].offset, parity_[i].group_size, parity_[i].bytes);
        if (spent && !*spent) {
            ++i;
            continue;
        }
        parity_.erase(parity_.begin() + static_cast<std::ptrdiff_t>(i));
        if (!spent) return fail(spent.error());
        i = 0;  // what was rebuilt may help another group
    }
    return {};
}

/// Rebuilds the one missing chunk of a parity chunk's group. True when the parity chunk has nothing more to
/// give, false while several of its group are missing.
std::expected<bool, VideoPayloadError> Assembly::recover_from(std::uint32_t offset, std::uint8_t group_size,
                                                              ByteView parity) {
    auto end_of = [&](std::uint64_t begin) {
        return static_cast<std::uint32_t>(
            std::min<std::uint64_t>(begin + parity.size(), header_.coded_frame_bytes));
    };
    std::optional<std::uint32_t> missing;
    for (std::size_t i = 0; i < group_size; ++i) {
        std::uint64_t member = offset + i * parity.size();
        if (member >= header_.coded_frame_bytes) return fail(FecParityInvalidGroup{});
        auto begin = static_cast<std::uint32_t>(member);
        auto next = first_from(begin);
        if (next != chunks_.end() && next->begin == begin) {
            if (next->end != end_of(begin)) return fail(FecParityInvalidGroup{});
            continue;
        }
        bool overlaps = (next != chunks_.begin() && std::prev(next)->end > begin) ||
                        (next != chunks_.end() && next->begin < end_of(begin));
        if (overlaps) return fail(FecParityInvalidGroup{});
        if (missing) return false;
        missing = begin;
    }
    if (!missing) return true;

    std::span<std::uint8_t> rebuilt(buffer_.get() + *missing, end_of(*missing) - *missing);
    std::memcpy(rebuilt.data(), parity.data(), rebuilt.size());
    for (std::size_t i = 0; i < group_size; ++i) {
        auto member = static_cast<std::uint32_t>(offset + i * parity.size());
        if (member == *missing) continue;
        xor_into(rebuilt,
                 {buffer_.get() + member, std::min<std::size_t>(end_of(member) - member, rebuilt.size())});
    }
    hold(*missing, end_of(*missing));
    return true;
}

void Assembly::list_missing(Instant now, bool with_end, std::vector<VideoRepairRequest>& requests) {
    std::uint32_t held_to = chunks_.empty() ? 0 : chunks_.back().end;
    if (received_bytes_ < held_to) {
        std::uint32_t position = 0;
        for (HeldChunk& chunk : chunks_) {
            ask_for(position, chunk.begin, chunk.gap_before_asked, now, requests);
            position = chunk.end;
        }
    }
    if (with_end) ask_for(held_to, header_.coded_frame_bytes, end_asked_, now, requests);
}

void Assembly::ask_for(std::uint32_t begin, std::uint32_t end, Asked& asked, Instant now,
                       std::vector<VideoRepairRequest>& requests) const {
    if (begin == end || requests.size() == VideoRepairNack::kMaxRequests) return;
    if (asked && now - *asked < kAskAgainAfter) return;
    asked = now;
    while (begin < end && requests.size() < VideoRepairNack::kMaxRequests) {
        auto length = static_cast<std::uint16_t>(
            std::min<std::uint32_t>(end - begin, std::numeric_limits<std::uint16_t>::max()));
        requests.push_back({header_.frame_id, header_.monitor_id, begin, length});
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

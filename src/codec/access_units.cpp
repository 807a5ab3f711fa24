#include "codec/access_units.h"

#include <algorithm>

namespace quillomar::codec {
namespace {

constexpr std::array<std::uint8_t, 3> kStartCode = {0, 0, 1};

}  // namespace

std::vector<ByteView> iter_nal_units(ByteView frame) {
    std::vector<ByteView> units;
    auto next_start = [&](auto from) {
        return std::search(from, frame.end(), kStartCode.begin(), kStartCode.end());
    };
    for (auto start = next_start(frame.begin()); start != frame.end();) {
        const auto unit = start + kStartCode.size();
        start = next_start(unit);
        const bool long_code = start != frame.end() && start != unit && *(start - 1) == 0;
        const auto end = long_code ? start - 1 : start;
        if (end != unit) units.emplace_back(unit, end);
    }
    return units;
}

H264AccessUnit H264AccessUnit::parse(ByteView frame) {
    H264AccessUnit parsed;
    for (ByteView unit : iter_nal_units(frame)) {
        switch (unit.front() & 0x1F) {
            case 5: parsed.idr = true; [[fallthrough]];
            case 1: parsed.slices.push_back(unit); break;
            case 7: parsed.sps.push_back(unit); break;
            case 8: parsed.pps.push_back(unit); break;
            default: break;
        }
    }
    return parsed;
}

H265AccessUnit H265AccessUnit::parse(ByteView frame) {
    H265AccessUnit parsed;
    for (ByteView unit : iter_nal_units(frame)) {
        const int type = unit.front() >> 1 & 0x3F;
        if (type == 32) parsed.vps.push_back(unit);
        if (type == 33) parsed.sps.push_back(unit);
        if (type == 34) parsed.pps.push_back(unit);
        if (type < 32) parsed.slices.push_back(unit);
        parsed.irap |= type >= 16 && type <= 23;
    }
    return parsed;
}

std::optional<std::array<ByteView, 3>> H265AccessUnit::parameter_sets() const {
    if (vps.empty() || sps.empty() || pps.empty()) return std::nullopt;
    return std::array{vps.front(), sps.front(), pps.front()};
}

AccessUnit AccessUnit::parse(VideoCodec codec, ByteView frame) {
    if (codec == VideoCodec::H265) {
        auto parsed = H265AccessUnit::parse(frame);
        AccessUnit unit{.parameter_sets = {}, .slices = std::move(parsed.slices), .keyframe = parsed.irap};
        if (auto sets = parsed.parameter_sets()) unit.parameter_sets.assign(sets->begin(), sets->end());
        return unit;
    }
    auto parsed = H264AccessUnit::parse(frame);
    AccessUnit unit{.parameter_sets = {}, .slices = std::move(parsed.slices), .keyframe = parsed.idr};
    if (!parsed.sps.empty() && !parsed.pps.empty()) {
        unit.parameter_sets = {parsed.sps.front(), parsed.pps.front()};
    }
    return unit;
}

void append_nal_unit(Bytes& frame, ByteView unit) { base::ByteWriter(frame).u32(1).bytes(unit); }

Bytes slices_to_avcc(std::span<const ByteView> slices) {
    std::size_t size = 0;
    for (ByteView slice : slices) size += 4 + slice.size();
    Bytes out;
    out.reserve(size);
    base::ByteWriter writer(out);
    for (ByteView slice : slices) writer.u32(static_cast<std::uint32_t>(slice.size())).bytes(slice);
    return out;
}

}  // namespace quillomar::codec

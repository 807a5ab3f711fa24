#include "codec/picture_scaling.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>
#include <numeric>
#include <vector>

#include "base/parallel_for.h"
#include "base/result.h"
#include "base/vectorized.h"

namespace quillomar::codec {
namespace {

using platform::CapturedFrame;

/// Minimum number of rows per thread. With fewer rows, a thread costs more than it saves.
constexpr std::size_t kMinRowsPerThread = 64;

/// Maps the pixels of a scaled row (or column) to those of the source. Positions use the smallest unit that
/// both lengths have in common: a source pixel is `target` units long, and a scaled pixel `source` units.
struct ScaleMapping {
    std::uint64_t source;
    std::uint64_t target;

    ScaleMapping(std::uint32_t from, std::uint32_t to) {
        const std::uint32_t common = std::gcd(from, to);
        source = from / common;
        target = to / common;
    }

    /// The source pixels that a scaled pixel covers at least partly: from first() to before end().
    std::uint64_t first(std::uint64_t pixel) const { return pixel * source / target; }
    std::uint64_t end(std::uint64_t pixel) const { return ((pixel + 1) * source + target - 1) / target; }
    /// Returns how much of a source pixel lies within a scaled one.
    std::uint64_t weight(std::uint64_t index, std::uint64_t pixel) const {
        return std::min((pixel + 1) * source, (index + 1) * target) -
               std::max(pixel * source, index * target);
    }
};

/// The contribution of a source pixel to a scaled one.
struct Share {
    std::uint32_t index;
    double weight;
};

/// The shares of all scaled pixels in a row.
struct Shares {
    std::vector<Share> all;
    std::vector<std::uint32_t> ends;  ///< per scaled pixel: end of its shares in `all`
};

Shares shares(const ScaleMapping& axis, std::uint32_t pixels) {
    Shares shares;
    for (std::uint32_t pixel = 0; pixel < pixels; ++pixel) {
        for (std::uint64_t index = axis.first(pixel); index < axis.end(pixel); ++index) {
            shares.all.push_back(
                {static_cast<std::uint32_t>(index), static_cast<double>(axis.weight(index, pixel))});
        }
        shares.ends.push_back(static_cast<std::uint32_t>(shares.all.size()));
    }
    return shares;
}

VECTORIZED void add_weighted(const std::uint8_t* __restrict row, std::size_t count, std::int32_t weight,
                             std::int32_t* __restrict sums) {
    for (std::size_t i = 0; i < count; ++i) sums[i] += row[i] * weight;
}

using Channels = std::int32_t __attribute__((vector_size(16)));
using ChannelSums = double __attribute__((vector_size(32)));
using ChannelBytes = std::uint8_t __attribute__((vector_size(4)));

/// Computes a row of scaled pixels. The sums are integers below 2^53, so they are exact. The additional 0.5
/// ensures that multiplying by the reciprocal never yields a result below the exact quotient.
VECTORIZED void add_across(const std::int32_t* __restrict sums, const Shares& shares, double area,
                           std::uint8_t* __restrict row) {
    const double reciprocal = 1 / area;
    const Share* share = shares.all.data();
    for (std::uint32_t end : shares.ends) {
        ChannelSums total = {0.5, 0.5, 0.5, 0.5};
        for (; share != shares.all.data() + end; ++share) {
            Channels channels;
            std::memcpy(&channels, sums + std::size_t{4} * share->index, sizeof channels);
            total += __builtin_convertvector(channels, ChannelSums) * share->weight;
        }
        const auto pixel =
            __builtin_convertvector(__builtin_convertvector(total * reciprocal, Channels), ChannelBytes);
        std::memcpy(row, &pixel, sizeof pixel);
        row += sizeof pixel;
    }
}

/// The previous frame and its scaled version.
struct PreviousFrame {
    const Bytes* from;
    const Bytes* to;
    const std::vector<platform::DirtyRect>* changes;  ///< changes since then, or nullptr if unknown

    bool has_same_rows(const Bytes& now, std::size_t stride, std::uint64_t first, std::uint64_t end) const {
        if (!from) return false;
        const auto touches = [&](const platform::DirtyRect& part) {
            return part.y < end && part.y + part.height > first;
        };
        if (changes && std::ranges::none_of(*changes, touches)) return true;
        return std::memcmp(from->data() + first * stride, now.data() + first * stride,
                           (end - first) * stride) == 0;
    }
};

/// Scales `from` into `to`. Rows that haven't changed since the earlier frame are copied from its scaled
/// version.
void scale(const Bytes& from, Size size, Bytes& to, Size target, const PreviousFrame& earlier) {
    const ScaleMapping across(size.width, target.width);
    const ScaleMapping down(size.height, target.height);
    const Shares columns = shares(across, target.width);
    const double area = static_cast<double>(across.source * down.source);
    const std::size_t from_row = std::size_t{4} * size.width;
    const std::size_t to_row = std::size_t{4} * target.width;

    base::parallel_for(target.height, kMinRowsPerThread, [&](std::size_t first, std::size_t last) {
        std::vector<std::int32_t> sums(from_row);
        for (std::size_t row = first; row < last; ++row) {
            if (earlier.has_same_rows(from, from_row, down.first(row), down.end(row))) {
                std::memcpy(to.data() + row * to_row, earlier.to->data() + row * to_row, to_row);
                continue;
            }
            std::fill(sums.begin(), sums.end(), 0);
            for (std::uint64_t index = down.first(row); index < down.end(row); ++index) {
                add_weighted(from.data() + index * from_row, from_row,
                             static_cast<std::int32_t>(down.weight(index, row)), sums.data());
            }
            add_across(sums.data(), columns, area, to.data() + row * to_row);
        }
    });
}

std::string refusal(const CapturedFrame& frame, Size target) {
    const std::size_t expected = std::size_t{4} * frame.width * frame.height;
    if (frame.width == 0 || frame.height == 0 || target.width == 0 || target.height == 0) {
        return "downsample dimensions must be non-zero";
    }
    if (frame.pixels->size() != expected) {
        return fmt::format("BGRA pixel buffer length {} != expected {}", frame.pixels->size(), expected);
    }
    if (target.width > frame.width || target.height > frame.height) {
        return fmt::format("downsample cannot upscale: src ({}, {}) -> dst ({}, {})", frame.width,
                           frame.height, target.width, target.height);
    }
    return {};
}

}  // namespace

std::expected<CapturedFrame, std::string> FrameScaler::downsample_bgra(const CapturedFrame& frame,
                                                                       Size target) {
    if (auto reason = refusal(frame, target); !reason.empty())
        return fail("per-controller downsample: " + reason);
    const Size size{frame.width, frame.height};
    const bool comparable = source_ != nullptr && source_size_ == size && scaled_size_ == target;
    if (size == target) {
        scaled_ = frame.pixels;
    } else if (!comparable || source_ != frame.pixels) {
        auto buffer = buffers_.take(std::size_t{4} * target.width * target.height);
        scale(*frame.pixels, size, *buffer, target,
              {comparable ? source_.get() : nullptr, scaled_.get(), frame.changes_since(source_.get())});
        scaled_ = std::move(buffer);
    }
    source_ = frame.pixels;
    source_size_ = size;
    scaled_size_ = target;

    CapturedFrame scaled = frame;
    scaled.pixels = scaled_;
    scaled.width = target.width;
    scaled.height = target.height;
    scaled.dirty_rects = std::nullopt;
    if (auto& cursor = scaled.cursor_position) {
        cursor->first = static_cast<std::int32_t>(std::int64_t{cursor->first} * target.width / frame.width);
        cursor->second =
            static_cast<std::int32_t>(std::int64_t{cursor->second} * target.height / frame.height);
    }
    return scaled;
}

}  // namespace quillomar::codec

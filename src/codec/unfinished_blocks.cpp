#include "codec/unfinished_blocks.h"

#include <algorithm>
#include <cstring>
#include <limits>

namespace quillomar::codec {
namespace {

constexpr int kRoundsToFinish = 3;
/// The quantizer wavers a little from frame to frame.
constexpr int kAsFine = 2;

}  // namespace

UnfinishedBlocks::UnfinishedBlocks(std::uint32_t width, std::uint32_t height)
    : width_(width),
      height_(height),
      columns_((width + kSide - 1) / kSide),
      rows_((height + kSide - 1) / kSide),
      blocks_(std::size_t{columns_} * rows_),
      map_(blocks_.size()) {
    open_all();
}

void UnfinishedBlocks::open(std::size_t block) {
    blocks_[block] = {.finest_quantizer = std::numeric_limits<int>::max(), .rounds = 0};
    unfinished_ += map_[block] == 0 ? 1 : 0;
    map_[block] = 1;
    ++changes_;
}

void UnfinishedBlocks::open_all() {
    for (std::size_t block = 0; block < blocks_.size(); ++block) open(block);
}

bool UnfinishedBlocks::open_changes(std::uint32_t row, const std::uint8_t* before, const std::uint8_t* now) {
    const std::size_t stride = std::size_t{4} * width_;
    const std::size_t block_width = std::size_t{4} * kSide;
    std::vector<bool> changed(columns_);
    bool any = false;
    for (std::uint32_t line = row * kSide; line < std::min((row + 1) * kSide, height_); ++line) {
        const std::uint8_t* old_line = before + line * stride;
        const std::uint8_t* new_line = now + line * stride;
        if (std::memcmp(old_line, new_line, stride) == 0) continue;
        any = true;
        for (std::uint32_t column = 0; column < columns_; ++column) {
            const std::size_t at = column * block_width;
            if (changed[column]) continue;
            changed[column] =
                std::memcmp(old_line + at, new_line + at, std::min(block_width, stride - at)) != 0;
        }
    }
    for (std::uint32_t column = 0; column < columns_; ++column) {
        if (changed[column]) open(std::size_t{row} * columns_ + column);
    }
    return any;
}

void UnfinishedBlocks::encoded(int quantizer) {
    unfinished_ = 0;
    for (std::size_t i = 0; i < blocks_.size(); ++i) {
        Progress& block = blocks_[i];
        if (map_[i] != 0 && quantizer < block.finest_quantizer) {
            block = {.finest_quantizer = quantizer, .rounds = 0};
        } else if (map_[i] != 0 && quantizer <= block.finest_quantizer + kAsFine) {
            ++block.rounds;
        }
        map_[i] = block.rounds < kRoundsToFinish || quantizer < block.finest_quantizer ? 1 : 0;
        unfinished_ += map_[i];
    }
}

}  // namespace quillomar::codec

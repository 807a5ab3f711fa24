#include "codec/unfinished_blocks.h"

#include <algorithm>
#include <limits>

namespace quillomar::codec {
namespace {

constexpr int kRoundsToFinish = 3;
/// Tolerance for the quantizer, which varies slightly from frame to frame.
constexpr int kQuantizerTolerance = 2;

}  // namespace

UnfinishedBlocks::UnfinishedBlocks(std::uint32_t width, std::uint32_t height)
    : columns_((width + kSide - 1) / kSide),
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

void UnfinishedBlocks::close_all() {
    std::ranges::fill(map_, 0);
    unfinished_ = 0;
}

std::uint32_t UnfinishedBlocks::next_unfinished_row(std::uint32_t row) const {
    const auto found = std::find(map_.begin() + std::ptrdiff_t{row} * columns_, map_.end(), 1);
    return static_cast<std::uint32_t>(found - map_.begin()) / columns_;
}

void UnfinishedBlocks::encoded(int quantizer, std::uint32_t first_row, std::uint32_t end_row) {
    for (std::size_t i = std::size_t{first_row} * columns_; i < std::size_t{end_row} * columns_; ++i) {
        unfinished_ -= map_[i];
        Progress& block = blocks_[i];
        if (map_[i] != 0 && quantizer < block.finest_quantizer) {
            block = {.finest_quantizer = quantizer, .rounds = 0};
        } else if (map_[i] != 0 && quantizer <= block.finest_quantizer + kQuantizerTolerance) {
            ++block.rounds;
        }
        map_[i] = block.rounds < kRoundsToFinish || quantizer < block.finest_quantizer ? 1 : 0;
        unfinished_ += map_[i];
    }
}

}  // namespace quillomar::codec

#pragma once

#include <cstdint>
#include <utility>
#include <vector>

namespace quillomar::codec {

/// Tracks which parts of the picture an encoder still has to work on, in blocks of 16 x 16 pixels.
///
/// A block is encoded repeatedly, and gets sharper as the quantizer allows. It is finished after several
/// rounds at the finest quantizer so far. A change or a finer quantizer reopens it.
class UnfinishedBlocks {
 public:
    static constexpr std::uint32_t kSide = 16;

    UnfinishedBlocks(std::uint32_t width, std::uint32_t height);

    /// Marks the whole picture as changed.
    void open_all();
    /// Marks a block as changed. Blocks are counted row by row.
    void open(std::size_t block);

    /// Records that the unfinished blocks were encoded, or only those from `first_row` to before `end_row`.
    void encoded(int quantizer) { encoded(quantizer, 0, rows_); }
    void encoded(int quantizer, std::uint32_t first_row, std::uint32_t end_row);
    /// Marks all blocks as finished. For encoders that track the quality on their own and only need the
    /// changes.
    void close_all();

    /// Returns the first row with an unfinished block, starting at `row`, or rows() if there is none.
    std::uint32_t next_unfinished_row(std::uint32_t row) const;

    std::size_t count() const { return map_.size(); }
    /// Returns the number of blocks that were opened since the last call.
    std::size_t take_changes() { return std::exchange(changes_, 0); }

    bool all_finished() const { return unfinished_ == 0; }
    bool all() const { return unfinished_ == map_.size(); }
    std::uint32_t rows() const { return rows_; }
    std::uint32_t columns() const { return columns_; }
    /// One byte per block, row by row: 1 if the block is unfinished, otherwise 0.
    std::uint8_t* map() { return map_.data(); }
    const std::uint8_t* map() const { return map_.data(); }

 private:
    struct Progress {
        int finest_quantizer;
        int rounds;
    };

    std::uint32_t columns_;
    std::uint32_t rows_;
    std::vector<Progress> blocks_;
    std::vector<std::uint8_t> map_;
    std::size_t unfinished_ = 0;
    std::size_t changes_ = 0;
};

}  // namespace quillomar::codec

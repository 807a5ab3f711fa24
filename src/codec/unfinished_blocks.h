#pragma once

#include <cstdint>
#include <utility>
#include <vector>

namespace quillomar::codec {

/// Which parts of the picture an encoder still has to work on, in blocks of 16 by 16 pixels.
///
/// A block is sent again and again, each time sharper, as the quantizer allows. It is finished when several
/// rounds at the finest quantizer so far have passed over it; a change or a finer quantizer opens it again.
class UnfinishedBlocks {
 public:
    static constexpr std::uint32_t kSide = 16;

    UnfinishedBlocks(std::uint32_t width, std::uint32_t height);

    /// The whole picture is new.
    void open_all();
    /// A block, counted row by row, has changed.
    void open(std::size_t block);

    /// Records that the unfinished blocks were encoded, or only those from `first_row` to before `end_row`.
    void encoded(int quantizer) { encoded(quantizer, 0, rows_); }
    void encoded(int quantizer, std::uint32_t first_row, std::uint32_t end_row);
    /// For an encoder that keeps account of that itself: from here on only changes count.
    void close_all();

    /// Returns the first row with an unfinished block, starting at `row`, or rows() if there is none.
    std::uint32_t next_unfinished_row(std::uint32_t row) const;

    std::size_t count() const { return map_.size(); }
    /// How many blocks were opened since the last call.
    std::size_t take_changes() { return std::exchange(changes_, 0); }

    bool none() const { return unfinished_ == 0; }
    bool all() const { return unfinished_ == map_.size(); }
    std::uint32_t rows() const { return rows_; }
    std::uint32_t columns() const { return columns_; }
    /// Row by row, not 0 where there is work to do.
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

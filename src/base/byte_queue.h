#pragma once

#include "base/bytes.h"

namespace quillomar::base {

/// A queue of bytes.
class ByteQueue {
 public:
    bool empty() const { return size() == 0; }
    std::size_t size() const { return bytes_.size() - start_; }
    /// Returns the contents, which are valid until the next change.
    ByteView bytes() const { return ByteView(bytes_).subspan(start_); }

    void append(ByteView bytes) { bytes_.insert(bytes_.end(), bytes.begin(), bytes.end()); }
    void drop(std::size_t count) {
        start_ += count;
        if (start_ < bytes_.size() / 2) return;  // so that each byte moves about once
        bytes_.erase(bytes_.begin(), bytes_.begin() + static_cast<std::ptrdiff_t>(start_));
        start_ = 0;
    }

 private:
    Bytes bytes_;
    std::size_t start_ = 0;
};

}  // namespace quillomar::base

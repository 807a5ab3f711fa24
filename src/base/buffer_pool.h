#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "base/bytes.h"

namespace quillomar::base {

/// Lends large buffers of one size and takes them back once nobody holds them any more, because fresh memory
/// costs more than what is mostly done with it. The pool itself belongs to one thread; its buffers may go
/// anywhere and outlive it.
class BufferPool {
 public:
    /// A buffer with whatever was last written to it.
    std::shared_ptr<Bytes> take(std::size_t size) {
        if (size != size_) buffers_.clear();
        size_ = size;
        for (const auto& buffer : buffers_) {
            if (buffer.use_count() > 1) continue;
            std::atomic_thread_fence(std::memory_order_acquire);  // its last reader is done
            return buffer;
        }
        auto fresh = std::make_shared<Bytes>(size);
        if (buffers_.size() < kKept) buffers_.push_back(fresh);
        return fresh;
    }

 private:
    static constexpr std::size_t kKept = 4;

    std::size_t size_ = 0;
    std::vector<std::shared_ptr<Bytes>> buffers_;
};

}  // namespace quillomar::base

#pragma once

#include <atomic>
#include <memory>
#include <utility>
#include <vector>

#include "base/bytes.h"

namespace quillomar::base {

/// Lends large objects and takes them back once nobody holds them any more, because fresh memory costs more
/// than what is mostly done with it. The pool itself belongs to one thread; what it lends may go anywhere and
/// outlive it.
template <typename T>
class Pool {
 public:
    /// One as its last user left it, or a new one.
    std::shared_ptr<T> take() {
        for (const auto& one : kept_) {
            if (one.use_count() > 1) continue;
            std::atomic_thread_fence(std::memory_order_acquire);  // its last reader is done
            return one;
        }
        auto fresh = std::make_shared<T>();
        if (kept_.size() < kMostKept) kept_.push_back(fresh);
        return fresh;
    }
    /// All that it will lend again, also those that are lent now.
    const std::vector<std::shared_ptr<T>>& kept() const { return kept_; }
    void clear() { kept_.clear(); }

 private:
    static constexpr std::size_t kMostKept = 4;
    std::vector<std::shared_ptr<T>> kept_;
};

/// A pool of buffers that all have one size.
class BufferPool {
 public:
    /// A buffer with whatever was last written to it.
    std::shared_ptr<Bytes> take(std::size_t size) {
        if (std::exchange(size_, size) != size) buffers_.clear();
        auto buffer = buffers_.take();
        buffer->resize(size);
        return buffer;
    }

 private:
    std::size_t size_ = 0;
    Pool<Bytes> buffers_;
};

}  // namespace quillomar::base

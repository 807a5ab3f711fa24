#pragma once

#include <atomic>
#include <memory>
#include <utility>
#include <vector>

#include "base/bytes.h"

namespace quillomar::base {

/// Reuses large objects as soon as their last user has released them, because allocating new memory takes
/// longer than most work with it. Not thread-safe, but the returned objects can be used on other threads and
/// outlive the pool.
template <typename T>
class Pool {
 public:
    /// Returns an object in the state in which its last user left it, or a new one.
    std::shared_ptr<T> take() {
        for (const auto& one : kept_) {
            if (one.use_count() > 1) continue;
            // synchronizes with the last user of the object
            std::atomic_thread_fence(std::memory_order_acquire);
            return one;
        }
        auto fresh = std::make_shared<T>();
        if (kept_.size() < kMaxKept) kept_.push_back(fresh);
        return fresh;
    }
    /// Returns all objects that the pool reuses, including those that are in use.
    const std::vector<std::shared_ptr<T>>& kept() const { return kept_; }
    void clear() { kept_.clear(); }

 private:
    static constexpr std::size_t kMaxKept = 4;
    std::vector<std::shared_ptr<T>> kept_;
};

/// A pool of buffers of the same size.
class BufferPool {
 public:
    /// Returns a buffer with undefined contents.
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

#pragma once

#include <QFuture>
#include <cstdint>

namespace quillomar::app {

/// Runs an operation that must not run twice at the same time. Calls during the operation get its result,
/// unless it was started in an earlier generation of the session.
template <typename T>
class SharedWork {
 public:
    template <typename Begin>
    QFuture<T> run(std::int64_t generation, Begin begin) {
        if (!running(generation)) {
            generation_ = generation;
            work_ = begin();
        }
        return work_;
    }
    bool running(std::int64_t generation) const { return generation == generation_ && work_.isRunning(); }

 private:
    std::int64_t generation_ = -1;
    QFuture<T> work_;
};

}  // namespace quillomar::app

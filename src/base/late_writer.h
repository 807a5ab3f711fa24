#pragma once

#include <functional>

#include "base/channel.h"
#include "base/thread.h"

namespace quillomar::base {

/// Writes a file for who mustn't wait for the disk, on a thread of its own. Only the newest content counts:
/// a write that hasn't begun when the next one comes is left out.
class LateWriter {
 public:
    using Write = std::move_only_function<void()>;

    /// Without a thread nothing is written: use it for what costs little to lose.
    LateWriter() {
        auto thread = Thread::start("writer", [this] {
            while (auto write = writes_.recv()) (*write)();
        });
        if (thread) thread_ = *std::move(thread);
    }
    /// After the last write.
    ~LateWriter() {
        writes_.close();
        thread_.join();
    }

    void write(Write write) {
        (void)writes_.try_recv();
        (void)writes_.try_send(std::move(write));
    }

 private:
    Channel<Write> writes_{1};
    Thread thread_;
};

}  // namespace quillomar::base

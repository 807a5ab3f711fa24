#pragma once

#include <functional>

#include "base/channel.h"
#include "base/thread.h"

namespace quillomar::base {

/// Writes a file on a separate thread, for callers that must not wait for the disk. Only the newest contents
/// matter: a write that hasn't started before the next one is dropped.
class BackgroundWriter {
 public:
    using Write = std::move_only_function<void()>;

    /// If no thread can be started, nothing is written. Use this class only for data whose loss is harmless.
    BackgroundWriter() {
        auto thread = Thread::start("writer", [this] {
            while (auto write = writes_.recv()) (*write)();
        });
        if (thread) thread_ = *std::move(thread);
    }
    /// Blocks until the last write is finished.
    ~BackgroundWriter() {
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

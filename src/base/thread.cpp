/*
 * Starts named threads and controls their end. A new thread runs the body and then sets a flag
 * that it shares with the Thread object, which makes finished() and the timed join_until()
 * possible. Destruction and assignment go through end(), which requests a stop before it joins.
 */
#include "base/thread.h"

#include <fmt/format.h>
#include <pthread.h>

#include <system_error>

#include "base/end_process.h"

namespace quillomar::base {
namespace {

[[noreturn]] void end_because(const std::string& thread, const char* reason) {
    end_process(fmt::format("thread '{}' failed: {}", thread, printable(reason)));
}

void run(const std::string& name, Thread::StoppableBody body, std::stop_token stop) {
    pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());  // the system supports only 15 characters
    try {
        body(std::move(stop));
        body = nullptr;  // destroys the captured objects before the thread counts as finished
    } catch (const std::exception& error) {
        end_because(name, error.what());
    } catch (...) {
        end_because(name, "unknown exception");
    }
}

}  // namespace

std::expected<Thread, IoError> Thread::start(std::string name, StoppableBody body) {
    Thread started;
    started.stop_ = std::stop_source();
    started.finished_ = std::make_shared<Guarded<bool>>(false);
    try {
        // Captures the shared flag and a stop token, not `started`, so the Thread can be moved
        // while the body runs.
        started.thread_ =
            std::thread([name = std::move(name), body = std::move(body), stop = started.stop_.get_token(),
                         finished = started.finished_]() mutable {
                run(name, std::move(body), std::move(stop));
                finished->set(true);
            });
    } catch (const std::system_error& error) {
        return fail(IoError::os(error.code().value()));
    }
    return started;
}

std::expected<Thread, IoError> Thread::start(std::string name, Body body) {
    return start(std::move(name),
                 StoppableBody([body = std::move(body)](const std::stop_token&) mutable { body(); }));
}

Thread& Thread::operator=(Thread&& other) noexcept {
    if (this == &other) return *this;
    // Needed first: assigning to a std::thread that is still joinable would terminate the process.
    end();
    stop_ = std::move(other.stop_);
    thread_ = std::move(other.thread_);
    finished_ = std::move(other.finished_);
    return *this;
}

void Thread::end() {
    request_stop();
    join();
}

void Thread::join() {
    if (thread_.joinable()) thread_.join();
}

bool Thread::join_until(Instant deadline) {
    // Without a flag, there is nothing to wait for. Once it is set, join() waits only for the last
    // steps of the thread.
    if (finished_ && !finished_->wait_until(deadline, [](bool finished) { return finished; })) return false;
    join();
    return true;
}

void Thread::detach() {
    if (thread_.joinable()) thread_.detach();
    // The thread holds its own reference to the flag and can still set it.
    finished_ = nullptr;
}

}  // namespace quillomar::base

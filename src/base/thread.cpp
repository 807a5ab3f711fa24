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

void run(const std::string& name, std::move_only_function<void()> body) {
    pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());  // the system shows no more than that
    try {
        body();
        body = nullptr;  // what it owns goes before the thread counts as finished
    } catch (const std::exception& error) {
        end_because(name, error.what());
    } catch (...) {
        end_because(name, "unknown exception");
    }
}

}  // namespace

std::expected<Thread, IoError> Thread::start(std::string name, std::move_only_function<void()> body) {
    Thread started;
    started.finished_ = std::make_shared<std::atomic<bool>>(false);
    try {
        started.thread_ = std::thread(
            [name = std::move(name), body = std::move(body), finished = started.finished_]() mutable {
                run(name, std::move(body));
                *finished = true;
            });
    } catch (const std::system_error& error) {
        return fail(IoError::os(error.code().value()));
    }
    return started;
}

Thread& Thread::operator=(Thread&& other) noexcept {
    if (this == &other) return *this;
    join();
    thread_ = std::move(other.thread_);
    finished_ = std::move(other.finished_);
    return *this;
}

void Thread::join() {
    if (thread_.joinable()) thread_.join();
}

void Thread::detach() {
    if (thread_.joinable()) thread_.detach();
    finished_ = nullptr;
}

}  // namespace quillomar::base

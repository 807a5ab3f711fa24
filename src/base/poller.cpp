/*
 * Waits for descriptors with epoll. watch() keeps a copy of the registered events in `watched_`,
 * which tells it whether to add, change or remove a descriptor. wait() turns the system's events
 * into a list with the callers' tokens.
 */
#include "base/poller.h"

#include <algorithm>
#include <array>

#include "base/end_process.h"
#include "base/result.h"

namespace quillomar::base {

std::expected<Poller, IoError> Poller::create() {
    FileDescriptor epoll(::epoll_create1(EPOLL_CLOEXEC));
    if (!epoll) return fail(IoError::last());
    return Poller(std::move(epoll));
}

Poller::Poller() {
    auto made = create();
    if (!made) end_process("cannot create a poller: " + made.error().message());
    epoll_ = std::move(made->epoll_);
}

void Poller::watch(int fd, std::uint64_t token, bool input, bool output) {
    const std::uint32_t events = (input ? EPOLLIN : 0u) | (output ? EPOLLOUT : 0u);
    epoll_event event{events, {.u64 = token}};
    // A closed descriptor must not stay in the map, or a new one with the same number would be
    // changed instead of added.
    auto watched = watched_.find(fd);
    if (events == 0) {  // removed, because the system always reports failures of watched descriptors
        if (watched == watched_.end()) return;
        ::epoll_ctl(epoll_.get(), EPOLL_CTL_DEL, fd, nullptr);
        watched_.erase(watched);
    } else if (watched == watched_.end()) {
        ::epoll_ctl(epoll_.get(), EPOLL_CTL_ADD, fd, &event);
        watched_.emplace(fd, events);
    } else if (watched->second != events) {
        ::epoll_ctl(epoll_.get(), EPOLL_CTL_MOD, fd, &event);
        watched->second = events;
    }
}

std::span<const Poller::Ready> Poller::wait(Instant deadline) {
    // If more than 64 descriptors are ready, the others are reported by later calls.
    std::array<epoll_event, 64> events;
    const Duration left = std::max(deadline - monotonic_now(), Duration::zero());
    // Rounds up, because 0.3ms rounded down to 0 would make the caller spin until the deadline.
    // The limit keeps the number within an int.
    const auto milliseconds = std::chrono::ceil<std::chrono::milliseconds>(std::min<Duration>(left, 1h));
    const int count = ::epoll_wait(epoll_.get(), events.data(), static_cast<int>(events.size()),
                                   static_cast<int>(milliseconds.count()));
    ready_.clear();
    // The count is -1 after an error or a signal, which leaves the list empty.
    for (int i = 0; i < count; ++i) {
        const std::uint32_t seen = events[static_cast<std::size_t>(i)].events;
        ready_.push_back({events[static_cast<std::size_t>(i)].data.u64,
                          (seen & (EPOLLIN | EPOLLHUP | EPOLLERR)) != 0, (seen & EPOLLOUT) != 0});
    }
    return ready_;
}

}  // namespace quillomar::base

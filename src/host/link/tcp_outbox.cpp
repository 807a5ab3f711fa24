#include "host/link/tcp_outbox.h"

#include <fmt/format.h>

namespace quillomar::host {
TcpOutbox::Next TcpOutbox::next(Instant deadline) {
    std::unique_lock lock(outbox_lock_);
    work_.wait_until(lock, deadline, [&] { return failure_ || !queue_.empty() || senders_ == 0; });
    if (failure_) return open_ ? Next(Failed{*failure_}) : Abandoned{};
    if (!queue_.empty()) {
        Bytes first = std::move(queue_.front());
        queue_.pop_front();
        queued_bytes_ -= first.size();
        return first;
    }
    if (senders_ == 0) return Abandoned{};
    return Idle{};
}

Outcome<std::string> TcpOutbox::push(ByteView frame) {
    std::lock_guard lock(outbox_lock_);
    if (failure_) return fail("tcp relay outbox closed: " + *failure_);
    if (!open_) return fail(std::string("tcp relay writer gone"));
    if (queued_bytes_ + frame.size() > cap_) {
        failure_ = fmt::format("tcp relay outbox overflow: {} bytes queued + {} > cap {}; stream closed",
                               queued_bytes_, frame.size(), cap_);
        drop_queue();
        work_.notify_all();
        return fail(*failure_);
    }
    queue_.push_back(to_bytes(frame));
    queued_bytes_ += frame.size();
    work_.notify_one();
    return {};
}

void TcpOutbox::stop(std::string reason) {
    std::lock_guard lock(outbox_lock_);
    if (!failure_) {
        failure_ = std::move(reason);
        open_ = false;
    }
    drop_queue();
    work_.notify_all();
}

void TcpOutbox::close_and_clear() {
    std::lock_guard lock(outbox_lock_);
    open_ = false;
    drop_queue();
}

std::uint64_t TcpOutbox::queued_bytes() const {
    std::lock_guard lock(outbox_lock_);
    return queued_bytes_;
}

void TcpOutbox::add_sender() {
    std::lock_guard lock(outbox_lock_);
    ++senders_;
}

void TcpOutbox::remove_sender() {
    std::lock_guard lock(outbox_lock_);
    if (--senders_ == 0) work_.notify_all();
}

void TcpOutbox::drop_queue() {
    queue_.clear();
    queued_bytes_ = 0;
}

}  // namespace quillomar::host

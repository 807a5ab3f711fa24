#include "app/core/app/single_instance.h"

#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <chrono>
#include <optional>
#include <thread>

namespace quillomar::app {
namespace {

constexpr std::chrono::milliseconds kTimeout{2000};
// Pause before another attempt, if the other instance has the lock but doesn't listen yet.
constexpr std::chrono::milliseconds kPause{10};
// An instance that is shutting down exits within three seconds.
constexpr std::chrono::seconds kShutdownTimeout{4};
constexpr std::size_t kMaxNameLength = 107;
constexpr char kComeForward = 'a', kComing = 'c', kEnding = 'e';

/// The address of an abstract socket. Unlike a file, the system removes it with the process, so nothing
/// remains after a crash.
struct Name {
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    // Length of an empty name, for which bind() selects a free one.
    socklen_t length = offsetof(sockaddr_un, sun_path);

    Name() = default;
    explicit Name(std::string_view text) {
        const std::size_t size = text.copy(address.sun_path + 1, sizeof address.sun_path - 1);
        length += static_cast<socklen_t>(1 + size);
    }
    std::string_view text() const {
        return {address.sun_path + 1, length - offsetof(sockaddr_un, sun_path) - 1};
    }
    sockaddr* get() { return reinterpret_cast<sockaddr*>(&address); }
};

base::FileDescriptor new_socket() {
    return base::FileDescriptor(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
}

/// The socket's name is visible to all users of this computer.
bool is_same_user(int socket) {
    ucred peer{};
    socklen_t length = sizeof peer;
    return ::getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &length) == 0 && peer.uid == ::getuid();
}

/// Contacts the instance that holds the lock. Returns std::nullopt if it is shutting down, has exited or
/// doesn't listen yet.
std::optional<SingleInstance::Result> contact_instance(Name name) {
    const base::FileDescriptor other = new_socket();
    if (::connect(other.get(), name.get(), name.length) != 0) {
        if (errno == ECONNREFUSED) return std::nullopt;
        return SingleInstance::Result::Unanswered;
    }
    // Another user's process has reused the name of an instance that has exited.
    if (!is_same_user(other.get())) return std::nullopt;
    char message = kComeForward;
    if (::send(other.get(), &message, 1, MSG_NOSIGNAL) != 1) return std::nullopt;
    pollfd answer{.fd = other.get(), .events = POLLIN, .revents = 0};
    if (::poll(&answer, 1, static_cast<int>(kTimeout.count())) != 1)
        return SingleInstance::Result::Unanswered;
    if (::recv(other.get(), &message, 1, 0) != 1 || message == kEnding) return std::nullopt;
    return message == kComing ? SingleInstance::Result::HandedOver : SingleInstance::Result::Unanswered;
}

}  // namespace

SingleInstance::Result SingleInstance::take(const std::filesystem::path& folder) {
    const auto file = folder / "app.lock";
    std::ignore = base::create_folders(folder);
    const auto started_at = std::chrono::steady_clock::now();
    do {
        auto lock = base::FileLock::acquire(file, {});
        if (lock) {
            lock_.emplace(*std::move(lock));
            listen_for_callers();
            return Result::First;
        }
        // If the folder doesn't support locks, no other instance has one.
        if (!std::holds_alternative<base::FileLock::Busy>(lock.error())) return Result::First;
        if (const auto result =
                contact_instance(Name(base::read_text_file(file, kMaxNameLength).value_or(""))))
            return *result;
        std::this_thread::sleep_for(kPause);
    } while (std::chrono::steady_clock::now() - started_at < kShutdownTimeout);
    return Result::Unanswered;
}

/// Listens on a socket, and stores its name in the locked file.
void SingleInstance::listen_for_callers() {
    listening_ = new_socket();
    Name name;
    const bool bound = ::bind(listening_.get(), name.get(), name.length) == 0;
    name.length = sizeof name.address;
    if (!bound || ::getsockname(listening_.get(), name.get(), &name.length) != 0 ||
        ::listen(listening_.get(), 4) != 0)
        return;
    callers_ = std::make_unique<QSocketNotifier>(listening_.get(), QSocketNotifier::Read);
    connect(callers_.get(), &QSocketNotifier::activated, this, &SingleInstance::answer_callers);
    std::ignore = ::ftruncate(lock_->file().get(), 0);
    std::ignore = base::write_all(lock_->file(), bytes_of(name.text()));
}

void SingleInstance::answer_callers() {
    while (true) {
        const base::FileDescriptor caller(::accept4(listening_.get(), nullptr, nullptr, SOCK_CLOEXEC));
        if (!caller) return;
        if (!is_same_user(caller.get())) continue;
        ::send(caller.get(), ending_ ? &kEnding : &kComing, 1, MSG_NOSIGNAL | MSG_DONTWAIT);
        if (!ending_) Q_EMIT activation_requested();
    }
}

}  // namespace quillomar::app

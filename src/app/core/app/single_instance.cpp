#include "app/core/app/single_instance.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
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
constexpr const char* kLockFile = "app.lock";
constexpr char kComeForward = 'a', kComing = 'c', kEnding = 'e';

/// The address of the socket on which the running instance listens. It is a file in the data folder, to which
/// only this user can connect.
class Address {
 public:
    explicit Address(const std::filesystem::path& folder)
        : folder_(::open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)) {
        // The folder's own path may be too long for a socket's address.
        fmt::format_to_n(address_.sun_path, sizeof address_.sun_path - 1, "/proc/self/fd/{}/app.socket",
                         folder_.get());
    }
    const char* path() const { return address_.sun_path; }
    const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&address_); }
    static constexpr socklen_t kLength = sizeof(sockaddr_un);

 private:
    const base::FileDescriptor folder_;
    sockaddr_un address_{.sun_family = AF_UNIX, .sun_path = {}};
};

base::FileDescriptor new_socket() {
    return base::FileDescriptor(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
}

/// Connects to the instance that holds the lock. Returns an empty descriptor if that fails.
base::FileDescriptor connect_to_instance(const std::filesystem::path& folder) {
    base::FileDescriptor other = new_socket();
    const Address address(folder);
    if (::connect(other.get(), address.get(), Address::kLength) == 0) return other;
    // An earlier version that is still open after an update listens on an abstract socket, and has stored its
    // name in the lock file.
    sockaddr_un earlier{.sun_family = AF_UNIX, .sun_path = {}};
    constexpr std::size_t kMaxLength = sizeof earlier.sun_path - 1;
    const std::string name = base::read_text_file(folder / kLockFile, kMaxLength).value_or("");
    name.copy(earlier.sun_path + 1, kMaxLength);
    const auto length = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + 1 + name.size());
    if (!name.empty() && ::connect(other.get(), reinterpret_cast<const sockaddr*>(&earlier), length) == 0)
        return other;
    return {};
}

/// Contacts the instance that holds the lock. Returns std::nullopt if it is shutting down, has exited or
/// doesn't listen yet.
std::optional<SingleInstance::Result> contact_instance(const std::filesystem::path& folder) {
    const base::FileDescriptor other = connect_to_instance(folder);
    if (!other) return std::nullopt;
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
    std::ignore = base::create_folders(folder);
    const auto started_at = std::chrono::steady_clock::now();
    do {
        auto lock = base::FileLock::acquire(folder / kLockFile, {});
        if (lock) {
            lock_.emplace(*std::move(lock));
            // An earlier version may have stored the name of its socket.
            std::ignore = ::ftruncate(lock_->file().get(), 0);
            listen_for_callers(folder);
            return Result::First;
        }
        // If the folder doesn't support locks, no other instance has one.
        if (!std::holds_alternative<base::FileLock::Busy>(lock.error())) return Result::First;
        if (const auto result = contact_instance(folder)) return *result;
        std::this_thread::sleep_for(kPause);
    } while (std::chrono::steady_clock::now() - started_at < kShutdownTimeout);
    return Result::Unanswered;
}

void SingleInstance::listen_for_callers(const std::filesystem::path& folder) {
    const Address address(folder);
    listening_ = new_socket();
    ::unlink(address.path());  // left over from the previous instance
    if (::bind(listening_.get(), address.get(), Address::kLength) != 0 ||
        ::chmod(address.path(), S_IRUSR | S_IWUSR) != 0 || ::listen(listening_.get(), 4) != 0)
        return;
    callers_ = std::make_unique<QSocketNotifier>(listening_.get(), QSocketNotifier::Read);
    connect(callers_.get(), &QSocketNotifier::activated, this, &SingleInstance::answer_callers);
}

void SingleInstance::answer_callers() {
    while (true) {
        const base::FileDescriptor caller(::accept4(listening_.get(), nullptr, nullptr, SOCK_CLOEXEC));
        if (!caller) return;
        ::send(caller.get(), ending_ ? &kEnding : &kComing, 1, MSG_NOSIGNAL | MSG_DONTWAIT);
        if (!ending_) Q_EMIT activation_requested();
    }
}

}  // namespace quillomar::app

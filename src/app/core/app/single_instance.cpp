#include "app/core/app/single_instance.h"

#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <QCryptographicHash>
#include <chrono>
#include <cstring>
#include <optional>
#include <thread>

namespace quillomar::app {
namespace {

constexpr std::chrono::milliseconds kPatience{2000};
constexpr std::chrono::milliseconds kPause{10};  // for one that has the name and doesn't listen yet
constexpr std::chrono::seconds kLongestEnd{4};   // an app that ends has three
constexpr char kComeForward = 'a', kComing = 'c', kEnding = 'e';

/// A name that the system forgets with the process: nothing stays behind after a crash.
struct Name {
    sockaddr_un address{};
    socklen_t length = 0;

    explicit Name(const std::filesystem::path& home) {
        const QByteArray user_and_home = QByteArray::number(::getuid()) + ':' + home.c_str();
        const QByteArray name =
            "quillomar-app-" + QCryptographicHash::hash(user_and_home, QCryptographicHash::Sha256).toHex();
        address.sun_family = AF_UNIX;
        std::memcpy(address.sun_path + 1, name.constData(), static_cast<std::size_t>(name.size()));
        length = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + 1 +
                                        static_cast<std::size_t>(name.size()));
    }
    const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&address); }
};

base::FileDescriptor new_socket() {
    return base::FileDescriptor(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
}

/// Anybody on this computer may use the name, so each side asks who the other one is.
bool is_same_user(int socket) {
    ucred peer{};
    socklen_t length = sizeof peer;
    return ::getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &length) == 0 && peer.uid == ::getuid();
}

/// What the one says that has the name; nothing when it ends or has ended.
std::optional<SingleInstance::Place> ask(const Name& name) {
    const base::FileDescriptor other = new_socket();
    if (::connect(other.get(), name.get(), name.length) != 0) {
        if (errno == ECONNREFUSED) return std::nullopt;
        return SingleInstance::Place::Unanswered;
    }
    if (!is_same_user(other.get())) return SingleInstance::Place::Mine;
    char word = kComeForward;
    if (::send(other.get(), &word, 1, MSG_NOSIGNAL) != 1) return std::nullopt;
    pollfd answer{.fd = other.get(), .events = POLLIN, .revents = 0};
    if (::poll(&answer, 1, static_cast<int>(kPatience.count())) != 1)
        return SingleInstance::Place::Unanswered;
    if (::recv(other.get(), &word, 1, 0) != 1 || word == kEnding) return std::nullopt;
    return word == kComing ? SingleInstance::Place::HandedOver : SingleInstance::Place::Unanswered;
}

}  // namespace

SingleInstance::Place SingleInstance::take(const std::filesystem::path& home) {
    const Name name(home);
    const auto begun = std::chrono::steady_clock::now();
    do {
        listening_ = new_socket();
        if (::bind(listening_.get(), name.get(), name.length) == 0 && ::listen(listening_.get(), 4) == 0) {
            callers_ = std::make_unique<QSocketNotifier>(listening_.get(), QSocketNotifier::Read);
            connect(callers_.get(), &QSocketNotifier::activated, this, &SingleInstance::answer_callers);
            return Place::Mine;
        }
        if (const auto place = ask(name)) return *place;
        std::this_thread::sleep_for(kPause);
    } while (std::chrono::steady_clock::now() - begun < kLongestEnd);
    return Place::Unanswered;
}

void SingleInstance::answer_callers() {
    while (true) {
        const base::FileDescriptor caller(::accept4(listening_.get(), nullptr, nullptr, SOCK_CLOEXEC));
        if (!caller) return;
        if (!is_same_user(caller.get())) continue;
        ::send(caller.get(), ending_ ? &kEnding : &kComing, 1, MSG_NOSIGNAL | MSG_DONTWAIT);
        if (!ending_) Q_EMIT wanted();
    }
}

}  // namespace quillomar::app

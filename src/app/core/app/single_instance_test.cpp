#include "app/core/app/single_instance.h"

#include <gtest/gtest.h>

#include <sys/fsuid.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

#include <QTimer>
#include <thread>

#include "app/core/testing/result.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::app::testing {
namespace {

using namespace std::chrono_literals;
using quillomar::testing::TemporaryFolder;

TEST(SingleInstanceTest, ActivatesTheRunningInstance) {
    const TemporaryFolder folder;
    SingleInstance first;
    EXPECT_EQ(first.take(folder.path()), SingleInstance::Result::First);
    int activations = 0;
    QObject::connect(&first, &SingleInstance::activation_requested, [&] { ++activations; });

    std::atomic<bool> done = false;
    SingleInstance::Result second{};
    std::jthread another([&] {
        second = SingleInstance().take(folder.path());
        done = true;
    });
    EXPECT_TRUE(wait_until([&] { return done.load(); }));
    EXPECT_EQ(second, SingleInstance::Result::HandedOver);
    EXPECT_EQ(activations, 1);

    EXPECT_EQ(SingleInstance().take(folder / "another" / "one"), SingleInstance::Result::First);
}

TEST(SingleInstanceTest, DetectsAnUnresponsiveInstance) {
    const TemporaryFolder folder;
    SingleInstance first;
    EXPECT_EQ(first.take(folder.path()), SingleInstance::Result::First);
    EXPECT_EQ(SingleInstance().take(folder.path()), SingleInstance::Result::Unanswered);
}

TEST(SingleInstanceTest, TakesOverFromAnInstanceThatIsExiting) {
    const TemporaryFolder folder;
    auto first = std::make_unique<SingleInstance>();
    EXPECT_EQ(first->take(folder.path()), SingleInstance::Result::First);
    int activations = 0;
    QObject::connect(first.get(), &SingleInstance::activation_requested, [&] { ++activations; });
    first->begin_shutdown();

    SingleInstance::Result second{};
    const std::unique_ptr<QThread> another(
        QThread::create([&] { second = SingleInstance().take(folder.path()); }));
    another->start();
    QTimer::singleShot(300ms, [&] { first.reset(); });
    EXPECT_TRUE(wait_until([&] { return another->isFinished(); }));
    EXPECT_EQ(second, SingleInstance::Result::First);
    EXPECT_EQ(activations, 0);
}

TEST(SingleInstanceTest, ActivatesAnEarlierVersionThatIsStillOpenAfterAnUpdate) {
    const TemporaryFolder folder;
    const auto lock = base::FileLock::acquire(folder / "app.lock", {}).value();
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    socklen_t length = sizeof address.sun_family;  // the system selects an abstract name
    const base::FileDescriptor listening(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    ASSERT_EQ(::bind(listening.get(), reinterpret_cast<sockaddr*>(&address), length), 0);
    ASSERT_EQ(::listen(listening.get(), 4), 0);
    length = sizeof address;
    ASSERT_EQ(::getsockname(listening.get(), reinterpret_cast<sockaddr*>(&address), &length), 0);
    const std::string name(address.sun_path + 1, length - offsetof(sockaddr_un, sun_path) - 1);
    ASSERT_TRUE(base::write_all(lock.file(), bytes_of(name)));

    const std::jthread earlier([&] {
        const base::FileDescriptor caller(::accept(listening.get(), nullptr, nullptr));
        EXPECT_EQ(::send(caller.get(), "c", 1, MSG_NOSIGNAL), 1);
    });
    EXPECT_EQ(SingleInstance().take(folder.path()), SingleInstance::Result::HandedOver);
    ::shutdown(listening.get(), SHUT_RDWR);  // ends the thread if nothing has connected
}

/// Otherwise, another user could keep the app busy with connections.
TEST(SingleInstanceTest, RejectsOtherUsers) {
    if (::geteuid() != 0) GTEST_SKIP() << "only root can act as another user";
    const TemporaryFolder folder;
    // The user may have created the folder.
    std::filesystem::permissions(folder.path(), std::filesystem::perms::all);
    const mode_t usual_mask = ::umask(0);
    SingleInstance first;
    EXPECT_EQ(first.take(folder.path()), SingleInstance::Result::First);
    ::umask(usual_mask);

    ASSERT_TRUE(std::filesystem::is_socket(folder / "app.socket"));
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    (folder / "app.socket").string().copy(address.sun_path, sizeof address.sun_path - 1);
    const base::FileDescriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    constexpr uid_t kNobody = 65534;
    ::setfsuid(kNobody);
    const int connected = ::connect(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address);
    const int error = errno;
    ::setfsuid(::geteuid());
    EXPECT_EQ(connected, -1);
    EXPECT_EQ(error, EACCES);
}

}  // namespace
}  // namespace quillomar::app::testing

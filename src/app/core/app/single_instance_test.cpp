#include "app/core/app/single_instance.h"

#include <gtest/gtest.h>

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
    EXPECT_EQ(first.take(folder.path()), SingleInstance::Place::Mine);
    int wanted = 0;
    QObject::connect(&first, &SingleInstance::activation_requested, [&] { ++wanted; });

    std::atomic<bool> done = false;
    SingleInstance::Place second{};
    std::jthread another([&] {
        second = SingleInstance().take(folder.path());
        done = true;
    });
    EXPECT_TRUE(wait_until([&] { return done.load(); }));
    EXPECT_EQ(second, SingleInstance::Place::HandedOver);
    EXPECT_EQ(wanted, 1);

    EXPECT_EQ(SingleInstance().take(folder / "another" / "one"), SingleInstance::Place::Mine);
}

TEST(SingleInstanceTest, DetectsAnUnresponsiveInstance) {
    const TemporaryFolder folder;
    SingleInstance first;
    EXPECT_EQ(first.take(folder.path()), SingleInstance::Place::Mine);
    EXPECT_EQ(SingleInstance().take(folder.path()), SingleInstance::Place::Unanswered);
}

TEST(SingleInstanceTest, TakesOverFromAnInstanceThatIsExiting) {
    const TemporaryFolder folder;
    auto first = std::make_unique<SingleInstance>();
    EXPECT_EQ(first->take(folder.path()), SingleInstance::Place::Mine);
    int wanted = 0;
    QObject::connect(first.get(), &SingleInstance::activation_requested, [&] { ++wanted; });
    first->begin_shutdown();

    SingleInstance::Place second{};
    const std::unique_ptr<QThread> another(
        QThread::create([&] { second = SingleInstance().take(folder.path()); }));
    another->start();
    QTimer::singleShot(300ms, [&] { first.reset(); });
    EXPECT_TRUE(wait_until([&] { return another->isFinished(); }));
    EXPECT_EQ(second, SingleInstance::Place::Mine);
    EXPECT_EQ(wanted, 0);
}

}  // namespace
}  // namespace quillomar::app::testing

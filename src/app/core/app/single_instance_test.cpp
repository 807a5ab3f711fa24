#include "app/core/app/single_instance.h"

#include <gtest/gtest.h>

#include <QTimer>
#include <thread>

#include "app/core/testing/result.h"

namespace quillomar::app::testing {
namespace {

using namespace std::chrono_literals;

TEST(SingleInstanceTest, BringsTheOneThatRunsForward) {
    const auto home = std::filesystem::path("/home/ada") / std::to_string(::getpid());
    SingleInstance first;
    EXPECT_EQ(first.take(home), SingleInstance::Place::Mine);
    int wanted = 0;
    QObject::connect(&first, &SingleInstance::wanted, [&] { ++wanted; });

    std::atomic<bool> done = false;
    SingleInstance::Place second{};
    std::jthread another([&] {
        second = SingleInstance().take(home);
        done = true;
    });
    EXPECT_TRUE(wait_until([&] { return done.load(); }));
    EXPECT_EQ(second, SingleInstance::Place::HandedOver);
    EXPECT_EQ(wanted, 1);

    EXPECT_EQ(SingleInstance().take(home / "another"), SingleInstance::Place::Mine);
}

TEST(SingleInstanceTest, KnowsOneThatHangs) {
    const auto home = std::filesystem::path("/home/eve") / std::to_string(::getpid());
    SingleInstance first;
    EXPECT_EQ(first.take(home), SingleInstance::Place::Mine);
    EXPECT_EQ(SingleInstance().take(home), SingleInstance::Place::Unanswered);
}

TEST(SingleInstanceTest, TakesThePlaceOfOneThatEnds) {
    const auto home = std::filesystem::path("/home/bob") / std::to_string(::getpid());
    auto first = std::make_unique<SingleInstance>();
    EXPECT_EQ(first->take(home), SingleInstance::Place::Mine);
    int wanted = 0;
    QObject::connect(first.get(), &SingleInstance::wanted, [&] { ++wanted; });
    first->let_go();

    SingleInstance::Place second{};
    const std::unique_ptr<QThread> another(QThread::create([&] { second = SingleInstance().take(home); }));
    another->start();
    QTimer::singleShot(300ms, [&] { first.reset(); });
    EXPECT_TRUE(wait_until([&] { return another->isFinished(); }));
    EXPECT_EQ(second, SingleInstance::Place::Mine);
    EXPECT_EQ(wanted, 0);
}

}  // namespace
}  // namespace quillomar::app::testing

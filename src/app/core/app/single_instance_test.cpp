#include "app/core/app/single_instance.h"

#include <gtest/gtest.h>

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
    first->let_go();
    std::jthread end([&] {
        std::this_thread::sleep_for(100ms);
        first.reset();
    });
    EXPECT_EQ(SingleInstance().take(home), SingleInstance::Place::Mine);
}

}  // namespace
}  // namespace quillomar::app::testing

#include "base/enumerators.h"

#include <gtest/gtest.h>

namespace quillomar::base {
namespace {

struct Door {
    enum class State : std::uint8_t { Open = 1, HalfOpen, Closed = 7, Unknown = 255 };
};
using State = Door::State;

TEST(Enumerators, HaveNames) {
    static_assert(enumerator_name(State::Open) == "Open");
    EXPECT_EQ(enumerator_name(State::HalfOpen), "HalfOpen");
    EXPECT_EQ(enumerator_name(State::Closed), "Closed");
    EXPECT_EQ(enumerator_name(State::Unknown), "Unknown");
    EXPECT_EQ(enumerator_name(State{6}), "");
}

TEST(Enumerators, AreFoundByTheirNumbers) {
    EXPECT_EQ(enumerator<State>(1), State::Open);
    EXPECT_EQ(enumerator<State>(255), State::Unknown);
    for (const int number : {0, 3, 6, 8, 254})
        EXPECT_FALSE(enumerator<State>(static_cast<std::uint8_t>(number)));
}

}  // namespace
}  // namespace quillomar::base

#include "client/bridge/call_thread_pool.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <latch>

namespace quillomar::client::bridge {
namespace {

TEST(CallThreadPool, EachCallRunsOnASeparateThread) {
    constexpr int kCalls = 20;
    std::latch all_there(kCalls), done(2 * kCalls);
    for (int i = 0; i < kCalls; ++i) {
        ASSERT_TRUE(CallThreadPool::instance().run([&] {
            all_there.arrive_and_wait();  // never returns if the calls run one by one
            done.count_down();
        }));
    }
    for (int i = 0; i < kCalls; ++i) ASSERT_TRUE(CallThreadPool::instance().run([&] { done.count_down(); }));
    done.wait();
}

TEST(CallThreadPool, OrderedCallsKeepTheirOrder) {
    std::vector<int> order;
    std::latch done(1000);
    for (int i = 0; i < 1000; ++i) {
        CallThreadPool::instance().run_in_order([&, i] {
            order.push_back(i);
            done.count_down();
        });
    }
    done.wait();
    EXPECT_TRUE(std::ranges::is_sorted(order));
}

}  // namespace
}  // namespace quillomar::client::bridge

/*
 * Checks that a running write finishes and that just the newest of those queued behind it follows.
 */
#include "base/background_writer.h"

#include <gtest/gtest.h>

#include <future>

namespace quillomar::base {
namespace {

TEST(BackgroundWriter, WritesTheNewestContentWithoutBlockingTheCaller) {
    std::promise<void> started, disk_answers;
    std::vector<int> written;
    {
        BackgroundWriter writer;
        writer.write([&] {
            started.set_value();
            disk_answers.get_future().wait();
            written.push_back(1);
        });
        // Without this wait, content 2 could displace the first write before the thread has
        // received it.
        started.get_future().wait();
        for (const int content : {2, 3, 4}) writer.write([&, content] { written.push_back(content); });
        disk_answers.set_value();
    }
    EXPECT_EQ(written, (std::vector{1, 4}));
}

}  // namespace
}  // namespace quillomar::base

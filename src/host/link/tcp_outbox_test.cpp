#include "host/link/tcp_outbox.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/testing/eventually.h"

namespace quillomar::host {
namespace {

TEST(TcpOutbox, OverflowClosesItPermanently) {
    auto outbox = std::make_shared<TcpOutbox>(300);
    TcpOutboxSender sender(outbox);
    ASSERT_TRUE(sender.push(Bytes(200)));
    const std::string overflow = "tcp relay outbox overflow: 200 bytes queued + 101 > cap 300; stream closed";
    EXPECT_EQ(sender.push(Bytes(101)).error(), overflow);
    EXPECT_EQ(sender.queued_bytes(), 0u);
    EXPECT_EQ(sender.push(Bytes(1)).error(), "tcp relay outbox closed: " + overflow);
    EXPECT_EQ(std::get<TcpOutbox::Failed>(outbox->next(base::monotonic_now())).reason, overflow);
}

TEST(TcpOutbox, WriterEndsWithTheLastSender) {
    auto outbox = std::make_shared<TcpOutbox>();
    auto first = std::make_unique<TcpOutboxSender>(outbox);
    auto second = std::make_unique<TcpOutboxSender>(*first);
    first.reset();
    EXPECT_TRUE(std::holds_alternative<TcpOutbox::Idle>(outbox->next(base::monotonic_now())));
    ASSERT_TRUE(second->push(Bytes(1)));
    std::jthread releaser([&] {
        std::this_thread::sleep_for(5ms);
        second.reset();
    });
    EXPECT_TRUE(std::holds_alternative<Bytes>(outbox->next(base::monotonic_now() + testing::kTimeout)));
    EXPECT_TRUE(std::holds_alternative<TcpOutbox::Abandoned>(
        outbox->next(base::monotonic_now() + testing::kTimeout)));
}

}  // namespace
}  // namespace quillomar::host

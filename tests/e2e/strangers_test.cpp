#include "fixture.h"
#include "stranger.h"

namespace quillomar::e2e {
namespace {

using Strangers = HostTest;

TEST_F(Strangers, ConstantConnectionAttemptsDontBlockOthers) {
    std::vector<base::Thread> knocking;
    std::atomic<int> knocks = 0;
    for (int i = 0; i < 2; ++i) {
        auto knock = [&](const std::stop_token& stop) {
            Stranger stranger(host_id, address, "127.0.1.9");
            for (; !stop.stop_requested(); ++knocks) {
                if (const auto hello = stranger.hello()) stranger.send(*hello);
            }
        };
        knocking.push_back(base::Thread::start("knocking", std::move(knock)).value());
    }
    while (knocks < 500) std::this_thread::sleep_for(1ms);
    for (int i = 0; i < 3; ++i) {
        RemoteControl controller(host_id, address, key(1));
        EXPECT_EQ(controller.greeting, "ok");
        controller.finish();
    }
}

TEST_F(Strangers, GuessingKeysDoesntFloodTheLog) {
    Stranger stranger(host_id, address, "127.0.1.9");
    stranger.send(stranger.hello().value());
    for (int i = 0; i < 200; ++i) {
        stranger.send(stranger.client_auth());
        if (i % 20 == 0) std::this_thread::sleep_for(5ms);
    }
    RemoteControl controller(host_id, address, key(1));
    EXPECT_EQ(controller.greeting, "ok");
    const std::string log = host->transcript();
    int lines = 0;
    for (auto at = log.find("[trust]"); at != log.npos; at = log.find("[trust]", at + 1)) ++lines;
    EXPECT_LT(lines, 20) << "200 attempts must not cause a log line each";
}

}  // namespace
}  // namespace quillomar::e2e

#include "fixture.h"
#include "unknown_controller.h"

namespace quillomar::e2e {
namespace {

using UnknownControllers = HostTest;

TEST_F(UnknownControllers, ConstantConnectionAttemptsDontBlockOthers) {
    std::vector<base::Thread> attempts;
    std::atomic<int> hellos_sent = 0;
    for (int i = 0; i < 2; ++i) {
        auto send_hellos = [&](const std::stop_token& stop) {
            UnknownController unknown_peer(host_id, address, "127.0.1.9");
            for (; !stop.stop_requested(); ++hellos_sent) {
                if (const auto hello = unknown_peer.hello()) unknown_peer.send(*hello);
            }
        };
        attempts.push_back(base::Thread::start("connecting", std::move(send_hellos)).value());
    }
    while (hellos_sent < 500) std::this_thread::sleep_for(1ms);
    for (int i = 0; i < 3; ++i) {
        RemoteControl controller(host_id, address, key(1));
        EXPECT_EQ(controller.connect_result, "ok");
        controller.finish();
    }
}

TEST_F(UnknownControllers, GuessingKeysDoesntFloodTheLog) {
    UnknownController unknown_peer(host_id, address, "127.0.1.9");
    unknown_peer.send(unknown_peer.hello().value());
    for (int i = 0; i < 200; ++i) {
        unknown_peer.send(unknown_peer.client_auth());
        if (i % 20 == 0) std::this_thread::sleep_for(5ms);
    }
    RemoteControl controller(host_id, address, key(1));
    EXPECT_EQ(controller.connect_result, "ok");
    const std::string log = host->transcript();
    int lines = 0;
    for (auto at = log.find("[trust]"); at != log.npos; at = log.find("[trust]", at + 1)) ++lines;
    EXPECT_LT(lines, 20) << "200 attempts must not cause a log line each";
}

}  // namespace
}  // namespace quillomar::e2e

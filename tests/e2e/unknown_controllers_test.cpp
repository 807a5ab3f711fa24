#include <nlohmann/json.hpp>

#include "base/suspension.h"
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

TEST_F(UnknownControllers, CantKeepAGuestWithACodeOut) {
    run_host({"auth-config", "set-mode", "one_time"});
    std::atomic<int> hellos_sent = 0;
    std::vector<base::Thread> attempts;
    for (int i = 1; i <= 12; ++i) {
        // Each occupies a place for a handshake, and never continues.
        auto send_hellos = [&, from = "127.0.2." + std::to_string(i)](const std::stop_token& stop) {
            UnknownController unknown_peer(host_id, address, from);
            do {
                if (const auto hello = unknown_peer.hello()) unknown_peer.send(*hello);
                ++hellos_sent;
            } while (base::sleep_including_suspend(300ms, stop));
        };
        attempts.push_back(base::Thread::start("connecting", std::move(send_hellos)).value());
    }
    while (hellos_sent < 24) std::this_thread::sleep_for(1ms);
    const auto issued = nlohmann::json::parse(run_host({"auth-config", "issue-otc"}));
    RemoteControl guest(host_id, address, "--code=" + issued.at("code").get<std::string>());
    EXPECT_EQ(guest.connect_result, "ok");
    guest.finish();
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

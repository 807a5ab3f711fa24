#pragma once

#include <gtest/gtest.h>

#include <functional>

#include "base/guarded.h"
#include "base/hex.h"
#include "base/testing/loopback.h"
#include "base/thread.h"
#include "protocol/relay/pop_directory.h"
#include "transport/testing/keys.h"

namespace quillomar::testing {

/// The UDP port of a relay. The test provides its answers.
class ScriptedRelay {
 public:
    /// Called on the relay's thread.
    using Answer =
        std::function<std::vector<std::string>(ByteView datagram, const base::SocketAddress& from)>;

    explicit ScriptedRelay(Answer answer)
        : thread_(
              base::Thread::start("relay", [this, answer = std::move(answer)](const std::stop_token& stop) {
                  serve(answer, stop);
              }).value()) {}

    base::SocketAddress address() const { return socket_.local_address().value(); }
    const crypto::Secret32& key() const { return key_; }
    protocol::PopEndpoint entry() const {
        protocol::PopEndpoint entry;
        entry.region = "SG";
        entry.udp_addr = entry.udp_addr_literal = entry.tcp_addr = address().text();
        entry.ed25519_pubkey = base::to_hex(crypto::default_suite().ed25519_public_from_secret(key_));
        entry.enabled = true;
        return entry;
    }
    std::vector<std::string> received() const { return received_.get(); }

 private:
    void serve(const Answer& answer, const std::stop_token& stop) {
        Bytes buffer(2000);
        while (base::wait_for_input({socket_.fd()}, {}, stop).value_or(false)) {
            const auto received = socket_.try_receive_from(buffer);
            if (!received) continue;
            const ByteView datagram = ByteView(buffer).first(received->size);
            received_.change([&](auto& all) { all.emplace_back(text_of(datagram)); });
            for (const std::string& one : answer(datagram, received->source)) {
                EXPECT_TRUE(socket_.send_to(bytes_of(one), received->source));
            }
        }
    }

    const crypto::Secret32 key_ = seed(11);
    base::UdpSocket socket_ = loopback_socket();
    base::Guarded<std::vector<std::string>> received_;
    base::Thread thread_;
};

}  // namespace quillomar::testing

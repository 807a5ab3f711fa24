#pragma once

#include <gtest/gtest.h>

#include "base/testing/eventually.h"
#include "base/testing/loopback.h"
#include "pop/server/serve.h"
#include "protocol/frame.h"

namespace quillomar::testing {

/// A relay that runs during the lifetime of this object.
class RunningRelay {
 public:
    explicit RunningRelay(const pop::ServeSettings& settings)
        : server_(pop::RelayServer::start(settings).value()),
          loop_(base::Thread::start("serve", [this] { EXPECT_TRUE(server_->run(shutdown_)); }).value()) {}
    const base::SocketAddress& address() const { return server_->address(); }
    const base::SocketAddress& tcp_address() const { return *server_->tcp_address(); }
    ~RunningRelay() {
        shutdown_.request();
        loop_.join();
    }

 private:
    pop::Shutdown shutdown_;
    std::unique_ptr<pop::RelayServer> server_;
    base::Thread loop_;
};

/// A peer of the relay with its own socket.
class Peer {
 public:
    explicit Peer(const base::SocketAddress& relay, const char* own = "127.0.0.1")
        : socket_(base::UdpSocket::bind({*base::IpAddress::parse(own), 0}).value()), relay_(relay) {}

    void send(ByteView datagram) const { ASSERT_TRUE(socket_.send_to(datagram, relay_)); }
    void send(protocol::PayloadType type, std::uint64_t connection_id, Bytes payload) const {
        protocol::Frame frame;
        frame.connection_id = connection_id;
        frame.payload_type = type;
        frame.payload = std::move(payload);
        send(frame.encode().value());
    }
    /// Returns the next datagram, or an empty one if none arrives before the timeout.
    Bytes receive(Duration timeout = kTimeout) const {
        Bytes buffer(2000);
        const auto received = socket_.receive_from(buffer, base::monotonic_now() + timeout);
        buffer.resize(received ? received->size : 0);
        return buffer;
    }
    protocol::Frame receive_frame() const {
        return protocol::Frame::decode(receive()).value_or(protocol::Frame{});
    }
    std::string ask(const std::string& question) const {
        send(bytes_of(question));
        return std::string(text_of(receive()));
    }
    base::SocketAddress address() const { return *socket_.local_address(); }

 private:
    base::UdpSocket socket_;
    base::SocketAddress relay_;
};

}  // namespace quillomar::testing

#pragma once

#include <sys/socket.h>

#include "base/native_address.h"
#include "base/tcp_stream.h"
#include "protocol/frame.h"
#include "protocol/handshake/handshake_records.h"

namespace quillomar::testing {

/// A host's or a controller's end of a TCP connection to a relay.
class TcpPeer {
 public:
    /// `own` is the local address. All addresses in 127.0.0.0/8 belong to this machine.
    explicit TcpPeer(const base::SocketAddress& relay, const char* own = "127.0.0.1")
        : ip(base::IpAddress::parse(own).value()), fd_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
        const timeval timeout{20, 0};
        ::setsockopt(fd_.get(), SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof timeout);
        ::setsockopt(fd_.get(), SOL_SOCKET, SO_SNDTIMEO, &timeout, sizeof timeout);
        const base::NativeAddress from({ip, 0}), to(relay);
        connected_ =
            ::bind(fd_.get(), from.get(), from.length) == 0 && ::connect(fd_.get(), to.get(), to.length) == 0;
    }

    /// Ignores errors, in case the relay has closed the connection already.
    void write(ByteView bytes) const {
        while (!bytes.empty()) {
            const auto count = ::send(fd_.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
            if (count <= 0) return;
            bytes = bytes.subspan(static_cast<std::size_t>(count));
        }
    }
    void send(ByteView frame) const {
        Bytes record;
        base::ByteWriter(record).u32(static_cast<std::uint32_t>(frame.size())).bytes(frame);
        write(record);
    }
    void send(protocol::PayloadType type, Bytes payload = {}) const {
        protocol::Frame frame;
        frame.payload_type = type;
        frame.payload = std::move(payload);
        send(frame.encode().value());
    }
    void send_client_hello(const protocol::CandidateNonce& nonce = {}) const {
        send(protocol::PayloadType::HsClientHello,
             protocol::build_client_hello_v3(nonce, {}, {}, {}).value());
    }

    /// Returns the frame of the next record, or an empty one at the end of the stream.
    Bytes receive() const {
        Bytes bytes(4);
        if (!fill(bytes)) return {};
        bytes.resize(base::ByteReader(bytes).u32());
        return fill(bytes) ? bytes : Bytes();
    }
    protocol::Frame receive_frame() const {
        return protocol::Frame::decode(receive()).value_or(protocol::Frame());
    }
    /// Closes the connection after all sent data has arrived.
    void finish() const {
        ::shutdown(fd_.get(), SHUT_WR);
        ends();
    }
    /// Reads until the relay closes the stream. Returns false if that doesn't happen.
    bool ends() const {
        Bytes buffer(65536);
        while (true) {
            const auto count = ::recv(fd_.get(), buffer.data(), buffer.size(), 0);
            if (count <= 0) return count == 0 || errno != EAGAIN;
        }
    }

    bool connected() const { return connected_; }
    base::SocketAddress address() const {
        base::NativeAddress native;
        ::getsockname(fd_.get(), native.get(), &native.length);
        return native.address();
    }

    const base::IpAddress ip;

 private:
    bool fill(Bytes& bytes) const {
        return ::recv(fd_.get(), bytes.data(), bytes.size(), MSG_WAITALL) ==
               static_cast<ssize_t>(bytes.size());
    }

    base::FileDescriptor fd_;
    bool connected_;
};

/// Exchanges all messages of a handshake. Returns false if the relay closes one of the connections.
inline bool shake_hands(const TcpPeer& host, const TcpPeer& client,
                        const protocol::CandidateNonce& nonce = {}) {
    using protocol::PayloadType;
    client.send_client_hello(nonce);
    if (host.receive_frame().payload_type != PayloadType::HsClientHello) return false;
    host.send(PayloadType::HsHostHello);
    if (client.receive_frame().payload_type != PayloadType::HsHostHello) return false;
    client.send(PayloadType::HsClientAuth);
    if (host.receive_frame().payload_type != PayloadType::HsClientAuth) return false;
    host.send(PayloadType::HsHostAuth);
    return client.receive_frame().payload_type == PayloadType::HsHostAuth;
}

}  // namespace quillomar::testing

#include "loopback_throughput.h"

#include <poll.h>

#include "base/poll.h"
#include "base/thread.h"
#include "host/link/host_socket.h"
#include "host/link/packet_batch.h"
#include "protocol/files/file_messages.h"
#include "transport/frame_transport.h"
#include "transport/testing/keys.h"

namespace quillomar::e2e {
namespace {

using protocol::FileBlock;
using protocol::Frame;

constexpr Duration kMeasured = 1s;
constexpr std::size_t kAtOnce = 64;
constexpr std::size_t kSocketBuffer = 4 << 20;

const Frame kBlock = [] {
    Frame frame;
    frame.channel = protocol::Channel::File;
    frame.stream_id = Frame::kFileStream;
    frame.payload_type = protocol::PayloadType::FileBlock;
    frame.payload = FileBlock::build({}, 0, 0, 1 << 30, Bytes(FileBlock::kMaxDataLen)).value().encode();
    return frame;
}();

base::UdpSocket open_socket() {
    auto socket = base::UdpSocket::bind(*base::SocketAddress::parse("127.0.0.1:0")).value();
    (void)socket.set_receive_buffer(kSocketBuffer);
    return socket;
}

/// `send` sends kAtOnce blocks, and `receive` returns how many have arrived.
template <typename Send, typename Receive>
double megabytes_per_second(Send send, Receive receive) {
    const auto sender = base::Thread::start("sender", [&](const std::stop_token& stop) {
                            while (!stop.stop_requested()) send();
                        }).value();
    const Instant start = base::monotonic_now();
    std::size_t blocks = 0;
    while (base::monotonic_now() - start < kMeasured) blocks += receive();
    const std::chrono::duration<double> time = base::monotonic_now() - start;
    return static_cast<double>(blocks * FileBlock::kMaxDataLen) / 1e6 / time.count();
}

double measure_plain() {
    const base::UdpSocket from = open_socket(), to = open_socket();
    const Bytes packet = kBlock.encode().value();
    const std::vector<ByteView> packets(kAtOnce, packet);
    base::DatagramBatch arrived;
    return megabytes_per_second([&] { (void)from.send_all_to(packets, to.local_address().value()); },
                                [&] {
                                    (void)base::wait_until_ready(to.fd(), POLLIN,
                                                                 base::monotonic_now() + 100ms);
                                    (void)to.try_receive(arrived);
                                    return arrived.size();
                                });
}

double measure_encrypted() {
    const auto from = std::make_shared<base::UdpSocket>(open_socket());
    const auto to = std::make_shared<base::UdpSocket>(open_socket());
    const auto target = to->local_address().value();
    auto seals = testing::session(transport::Direction::HostToController);
    host::HostSender sender(from, true);
    const auto send = [&] {
        host::PacketBatch batch;
        batch.reserve(kAtOnce * Frame::kMaxLen);
        for (std::size_t i = 0; i < kAtOnce; ++i) {
            Frame frame = kBlock;
            frame.seq = seals.next_send_seq(frame.channel);
            (void)seals.encrypt_frame(frame);
            (void)batch.add(frame);
        }
        std::vector<ByteView> packets(batch.size());
        for (std::size_t i = 0; i < packets.size(); ++i) packets[i] = batch[i];
        (void)sender.send_packets(packets, target);
    };
    auto opens = testing::session(transport::Direction::HostToController);
    transport::UdpFrameTransport receiver(to, from->local_address().value());
    Frame frame;
    return megabytes_per_second(send, [&]() -> std::size_t {
        return receiver.recv_frame_with_timeout(frame, 100ms).value() && opens.decrypt_frame(frame) ? 1 : 0;
    });
}

}  // namespace

LoopbackThroughput measure_loopback_throughput() { return {measure_plain(), measure_encrypted()}; }

}  // namespace quillomar::e2e

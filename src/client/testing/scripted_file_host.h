#pragma once

#include <thread>

#include "base/testing/eventually.h"
#include "client/files/file_transfers.h"
#include "client/testing/live_host.h"
#include "protocol/files/file_flow_window.h"

namespace quillomar::testing {

/// The host's end of a file channel. The test answers the client's messages itself or lets serve() do it.
class ScriptedFileHost {
 public:
    using PayloadType = protocol::PayloadType;

    explicit ScriptedFileHost(Duration silence_timeout = protocol::kFileSilence)
        : transfers(std::make_shared<client::FileTransfers>(host.outbound(), silence_timeout)) {}

    LiveHost host;
    const std::shared_ptr<client::FileTransfers> transfers;

    std::optional<protocol::FileMessage> receive(Duration timeout = kTimeout) {
        const auto frame = host.receive(timeout);
        if (!frame) return std::nullopt;
        EXPECT_EQ(frame->channel, protocol::Channel::File);
        EXPECT_EQ(frame->stream_id, protocol::Frame::kFileStream);
        return protocol::FileMessage::decode(frame->payload_type, frame->payload).value();
    }
    void send(PayloadType type, std::uint64_t transfer_id, Bytes body, std::uint8_t flags = 0) const {
        const protocol::FileMessage message{
            type, {.transfer_id = transfer_id, .flags = flags}, std::move(body)};
        transfers->on_payload(type, message.encode().value());
    }
    void refuse(std::uint64_t transfer_id, std::string_view text) const {
        send(PayloadType::FileError, transfer_id, to_bytes(bytes_of(text)));
    }

    /// Content of the file that the host sends for every request.
    Bytes file;
    bool resends = true;
    int read_requests = 0;
    /// Offset from which the client has requested the latest transfer.
    std::uint64_t start_offset = 0;
    /// Returns true for messages that the network loses.
    std::function<bool(PayloadType)> loses = [](PayloadType) { return false; };

    /// Sends the file to the client until a stop is requested.
    void serve(const std::stop_token& stop) {
        std::optional<protocol::FileSendWindow> window;
        while (!stop.stop_requested()) {
            if (const auto message = receive(window ? 1ms : 10ms)) answer(*message, window);
            if (window) send_blocks(*window);
        }
    }

 private:
    protocol::FileDigest digest() const {
        return {.file_size = file.size(), .digest = to_bytes(crypto::default_suite().transcript_hash(file))};
    }
    void send(PayloadType type, Bytes body) const {
        const std::uint8_t flags = resends ? protocol::FilePrefix::kHasFlowControl : 0;
        if (!loses(type)) send(type, transfer_id_, std::move(body), flags);
    }
    void send_done(std::optional<protocol::FileSendWindow>& window) const {
        window.reset();
        const protocol::FileDigest all = digest();
        send(PayloadType::FileDone,
             protocol::FileDone{all.file_size, all.digest_kind, all.digest}.encode_body().value());
    }

    void answer(const protocol::FileMessage& message, std::optional<protocol::FileSendWindow>& window) {
        const Instant now = base::monotonic_now();
        transfer_id_ = message.prefix.transfer_id;
        switch (message.payload_type) {
            case PayloadType::FileReadRequest:
                ++read_requests;
                return send(PayloadType::FileDigest, digest().encode_body().value());
            case PayloadType::FileWriteDecision:
                start_offset = protocol::FileWriteDecision::decode_body(message.body).value().offset;
                if (!window)
                    window.emplace(protocol::FileSendWindow::Setup{
                        .file_size = file.size(), .start_offset = start_offset, .large_window = resends});
                return window->all_sent() ? send_done(window) : void();
            case PayloadType::FileBlockAck: {
                const auto ack = protocol::FileBlockAck::decode_body(message.body).value();
                if (window) window->on_ack(ack, now);
                if (!window || window->all_acked()) send_done(window);
                return;
            }
            default: window.reset();
        }
    }
    void send_blocks(protocol::FileSendWindow& window) const {
        const Instant now = base::monotonic_now();
        ASSERT_TRUE(window.tick(now));
        while (const protocol::FileBlock* again = window.next_retransmission(now)) send_block(*again);
        while (window.is_open() && !window.all_sent()) {
            const std::size_t at = window.next_offset();
            const std::size_t length = std::min(protocol::FileBlock::kMaxDataLen, file.size() - at);
            const auto block = protocol::FileBlock::build({transfer_id_}, window.next_index(), at,
                                                          file.size(), ByteView(file).subspan(at, length))
                                   .value();
            ASSERT_TRUE(window.record_sent(block, now));
            send_block(block);
        }
    }
    void send_block(const protocol::FileBlock& block) const {
        if (!loses(PayloadType::FileBlock)) transfers->on_payload(PayloadType::FileBlock, block.encode());
    }

    std::uint64_t transfer_id_ = 0;
};

}  // namespace quillomar::testing

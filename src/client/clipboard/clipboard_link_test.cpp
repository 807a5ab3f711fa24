#include "client/clipboard/clipboard_link.h"

#include "client/testing/live_host.h"
#include "transport/connection_diagnostics.h"

namespace quillomar::client {
namespace {

using namespace protocol;

struct Clipboard : ::testing::Test {
    testing::LiveHost host;
    const Instant start{1h};
    Instant now = start;
    ClipboardLink link{host.outbound(), start};

    void host_can(std::uint32_t capabilities) { link.on_host_capabilities(capabilities); }
    std::string send(std::string text) {
        const auto sent = link.send_text(std::move(text), now);
        return sent ? "ok" : transport::message(sent.error());
    }
    Bytes receive() { return host.receive(PayloadType::ClipboardText).value().payload; }
    void receive(const ClipboardPayload& whole) { link.on_payload(whole.encode().value(), now); }

    /// Advances the time until the host has received the text in chunks. Returns the text.
    std::string text_at_host() {
        ClipboardChunkReceiver receiver;
        while (true) {
            link.tick(now += 25ms);
            while (const auto frame = host.receive(1ms)) {
                const auto chunk = ClipboardChunk::decode(frame->payload).value();
                ChunkReceipt receipt = receiver.on_chunk(chunk, now);
                if (receipt.text) receipt.ack = receiver.finish(chunk.transfer_id, true, now);
                if (receipt.ack) link.on_payload(receipt.ack->encode().value(), now);
                if (receipt.text) return *receipt.text;
            }
        }
    }
};

std::string mixed_scripts(std::size_t length) {
    std::string text;
    while (text.size() < length) text += "Grüße, мир, 世界, \U0001F30D! ";
    return text;
}

TEST_F(Clipboard, ReportsWhyATextCantBeSent) {
    const std::string largest(kMaxClipboardTextLen, 'x');
    EXPECT_EQ(send(largest + "x"), "protocol: clipboard_too_large");
    now = start + 4s;
    EXPECT_EQ(send("x"), "protocol: clipboard_host_caps_pending");
    now = start + 6s;
    EXPECT_EQ(send("x"), "protocol: clipboard_host_caps_unknown");

    host_can(0);
    EXPECT_EQ(send(std::string(1317, 'x')), "protocol: clipboard_peer_unsupported");
    for (const std::string& text : {std::string(1316, 'x'), std::string()}) {
        EXPECT_EQ(send(text), "ok");
        EXPECT_EQ(ClipboardPayload::decode(receive())->text(), text);
    }
    host_can(HostInfoBody::kChunkedClipboard);
    EXPECT_EQ(send(""), "protocol: clipboard_empty");
    EXPECT_EQ(send(largest), "ok");
}

TEST_F(Clipboard, SendsLongTextsToTheHost) {
    host_can(HostInfoBody::kChunkedClipboard);
    const std::string text = mixed_scripts(200'000);
    EXPECT_EQ(send("given up for the next one"), "ok");
    EXPECT_EQ(send(text), "ok");
    EXPECT_EQ(text_at_host(), text);
    link.tick(now);
    EXPECT_NE(transport::connection_diagnostics_snapshot_json().find("clipboard_chunked_send_ended"),
              std::string::npos);
}

TEST_F(Clipboard, ReceivesLongTextsFromTheHost) {
    const std::string text = mixed_scripts(200'000);
    auto sender = ClipboardChunkSender::create(7, text, now).value();
    while (!sender.outcome()) {
        for (const Bytes& chunk : sender.poll(now += 20ms)) link.on_payload(chunk, now);
        while (const auto answer = host.receive(1ms)) {
            sender.on_ack(ClipboardChunkAck::decode(answer->payload).value(), now);
        }
    }
    EXPECT_EQ(sender.outcome(), ChunkSendOutcome::Delivered);
    EXPECT_EQ(link.take_text(), text);
    EXPECT_EQ(link.take_text(), std::nullopt);
}

TEST_F(Clipboard, ReportsATooLargeHostTextOnce) {
    EXPECT_FALSE(link.has_updates());
    link.on_payload(announce_too_large_text(kMaxClipboardTextLen + 1), now);
    EXPECT_TRUE(link.has_updates());
    EXPECT_TRUE(link.take_too_large());
    EXPECT_FALSE(link.take_too_large());
    EXPECT_EQ(link.take_text(), std::nullopt);
}

TEST_F(Clipboard, AcceptsUnchunkedTextsOnlyFromHostsWithoutChunks) {
    const ClipboardPayload whole = ClipboardPayload::new_text("whole").value();
    receive(whole);
    host_can(HostInfoBody::kChunkedClipboard);
    receive(whole);
    EXPECT_EQ(link.take_text(), std::nullopt);
    host_can(0);
    receive(whole);
    EXPECT_EQ(link.take_text(), "whole");
    link.on_payload({}, now);
    link.on_payload(Bytes{1, 2, 3}, now);
    link.on_payload(ClipboardChunkSender::create(1, "x", now)->poll(now).front(), now);
    EXPECT_EQ(link.take_text(), "x");
    receive(whole);
    EXPECT_EQ(link.take_text(), std::nullopt) << "the whole text may be older than the chunks";
}

TEST_F(Clipboard, RequestsHostCapabilitiesUntilTheyArrive) {
    int questions = 0;
    for (; now < start + 20s; now += 25ms) link.request_capabilities(now);
    while (host.receive(20ms)) ++questions;
    EXPECT_EQ(questions, 3);
    host_can(0);
    link.request_capabilities(now + 1h);
    EXPECT_FALSE(host.receive(20ms));
}

}  // namespace
}  // namespace quillomar::client

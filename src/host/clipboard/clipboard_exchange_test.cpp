#include "host/clipboard/clipboard_exchange.h"

#include "host/session/testing/memory_session.h"
#include "platform/testing/fake_clipboard.h"

namespace quillomar::host {
namespace {

using namespace protocol;
using ::testing::internal::CaptureStderr;
using ::testing::internal::GetCapturedStderr;

constexpr HostInfoRequestBody kTakesChunks{HostInfoRequestBody::kChunkedClipboard};

std::string mixed_scripts(std::size_t length) {
    std::string text;
    while (text.size() < length) text += "Grüße, мир, 世界, \U0001F30D! ";
    return text;
}

class ClipboardExchangeTest : public ::testing::Test {
 protected:
    testing::MemorySession session;
    std::shared_ptr<testing::FakeClipboard> clipboard = [] {
        auto before = std::make_shared<testing::FakeClipboard>();
        before->copy("from before the session");
        return before;
    }();
    std::optional<HostInfoRequestBody> abilities;
    Instant now = Instant(1h);
    ClipboardExchange exchange{session.link, abilities, clipboard, now};

    void poll() { EXPECT_TRUE(exchange.housekeeping(now += 300ms)); }
    std::string receive(const Bytes& payload) {
        const auto received = exchange.receive(payload, now);
        return received ? "ok" : received.error();
    }
    std::string receive_whole(std::string text) {
        return receive(ClipboardPayload::new_text(std::move(text))->encode().value());
    }
    /// Returns the text that the controller receives, or an empty string if none arrives within a second.
    std::string text_at_controller() {
        ClipboardChunkReceiver receiver;
        for (const Instant end = now + 1s; now < end; now += 20ms) {
            EXPECT_TRUE(exchange.housekeeping(now));
            for (const Frame& frame : session.sent()) {
                const auto chunk = ClipboardChunk::decode(frame.payload).value();
                ChunkReceipt receipt = receiver.on_chunk(chunk, now);
                if (receipt.text) receipt.ack = receiver.finish(chunk.transfer_id, true, now);
                if (receipt.ack) {
                    EXPECT_EQ(receive(receipt.ack->encode().value()), "ok");
                }
                if (receipt.text) return *receipt.text;
            }
        }
        return {};
    }
    /// Sends a text in chunks, like a controller, and returns the status in the last answer.
    ClipboardAckStatus send_in_chunks(std::uint32_t id, std::string text, std::string_view error = "ok") {
        auto sender = ClipboardChunkSender::create(id, std::move(text), now).value();
        while (!sender.outcome()) {
            now = std::max(now, sender.next_due());
            for (const Bytes& chunk : sender.poll(now)) {
                const std::string received = receive(chunk);
                EXPECT_TRUE(received == "ok" || received == error) << received;
            }
            for (const Frame& answer : session.sent()) {
                const auto ack = ClipboardChunkAck::decode(answer.payload).value();
                if (ack.status != ClipboardAckStatus::Partial) return ack.status;
                sender.on_ack(ack, now);
            }
        }
        return ClipboardAckStatus::Partial;
    }
};

TEST_F(ClipboardExchangeTest, SendsLongTextsOncePerCopy) {
    abilities = kTakesChunks;
    poll();
    EXPECT_TRUE(session.sent().empty()) << "text copied before the session must not be sent";
    const std::string text = mixed_scripts(200'000);
    clipboard->copy("given up for the next one");
    poll();
    EXPECT_EQ(session.sent().size(), 1U);
    clipboard->copy(text);
    poll();
    EXPECT_TRUE(text_at_controller() == text);
    EXPECT_EQ(text_at_controller(), "");
    clipboard->copy(text);
    EXPECT_TRUE(text_at_controller() == text) << "the controller's clipboard may contain an image by now";
}

TEST_F(ClipboardExchangeTest, HoldsTextUntilTheControllersCapabilitiesAreKnown) {
    CaptureStderr();
    for (const char* text : {"old", "new"}) {
        clipboard->copy(text);
        poll();
    }
    EXPECT_TRUE(session.sent().empty());
    EXPECT_EQ(
        GetCapturedStderr(),
        "    [clipboard] local text held: the controller has not stated its clipboard capabilities yet\n");
    abilities = HostInfoRequestBody{};
    poll();
    EXPECT_EQ(ClipboardPayload::decode(session.sent_one(PayloadType::ClipboardText))->text(), "new");

    clipboard->copy(std::string(1316, 'x'));
    poll();
    EXPECT_EQ(session.sent().size(), 1U);
    CaptureStderr();
    clipboard->copy(std::string(1317, 'x'));
    poll();
    clipboard->copy(std::string(262'145, 'x'));
    poll();
    EXPECT_TRUE(session.sent().empty());
    const std::string log = GetCapturedStderr();
    EXPECT_NE(log.find("(4.1.29 or older)"), std::string::npos) << log;
    EXPECT_NE(log.find("262145 bytes is over the 262144 byte limit"), std::string::npos) << log;
}

TEST_F(ClipboardExchangeTest, DoesntReturnTheControllersOwnText) {
    abilities = kTakesChunks;
    const std::string text = mixed_scripts(200'000);
    EXPECT_EQ(send_in_chunks(7, text), ClipboardAckStatus::Complete);
    EXPECT_TRUE(clipboard->text() == text);
    poll();
    clipboard->copy(text);
    poll();
    EXPECT_TRUE(session.sent().empty());
    clipboard->copy("something else");
    poll();
    EXPECT_EQ(text_at_controller(), "something else");
}

TEST_F(ClipboardExchangeTest, SendsTextThatIsCopiedRightAfterTheControllersText) {
    abilities = kTakesChunks;
    clipboard->copied_next = "newer";
    EXPECT_EQ(send_in_chunks(7, "from the controller"), ClipboardAckStatus::Complete);
    EXPECT_EQ(text_at_controller(), "newer");
}

TEST_F(ClipboardExchangeTest, ResendsTextThatTheControllerHasReplaced) {
    abilities = kTakesChunks;
    clipboard->copy("from the host");
    EXPECT_EQ(text_at_controller(), "from the host");
    EXPECT_EQ(send_in_chunks(7, "from the controller"), ClipboardAckStatus::Complete);
    poll();
    clipboard->copy("from the host");
    EXPECT_EQ(text_at_controller(), "from the host");
}

TEST_F(ClipboardExchangeTest, ResendsTextThatDidNotArrive) {
    abilities = kTakesChunks;
    clipboard->copy("x");
    poll();
    const auto chunk = ClipboardChunk::decode(session.sent_one(PayloadType::ClipboardText)).value();
    EXPECT_EQ(chunk.transfer_id, 1U);
    const ClipboardChunkAck refusal{.transfer_id = 1, .status = ClipboardAckStatus::Rejected};
    EXPECT_EQ(receive(refusal.encode().value()), "ok");
    clipboard->copy("x");
    poll();
    EXPECT_EQ(ClipboardChunk::decode(session.sent_one(PayloadType::ClipboardText))->transfer_id, 2U);

    exchange.restart(now);
    clipboard->copy("y");
    poll();
    EXPECT_EQ(ClipboardChunk::decode(session.sent_one(PayloadType::ClipboardText))->transfer_id, 1U);
}

TEST_F(ClipboardExchangeTest, ResendsTextLostWithTheConnectionAfterReconnecting) {
    abilities = kTakesChunks;
    for (const Duration interruption : {1s, 60s}) {  // the transfer is still running, or has timed out
        const std::string text = "copied before " + std::to_string(interruption / 1s);
        clipboard->copy(text);
        for (const Instant end = now + interruption; now < end;) poll();
        session.sent();
        exchange.restart(now);
        EXPECT_EQ(text_at_controller(), text);
        exchange.restart(now);
        EXPECT_EQ(text_at_controller(), "") << "the controller already has this text";
    }
}

TEST_F(ClipboardExchangeTest, ReportsOversizedTextOnce) {
    const std::string text(kMaxClipboardTextLen + 1, 'x');
    for (const std::uint32_t capabilities : {0U, HostInfoRequestBody::kChunkedClipboard}) {
        abilities = HostInfoRequestBody{capabilities};
        for (int copy = 0; copy < 2; ++copy) {
            clipboard->copy(text);
            poll();
        }
        const auto sent = session.sent();
        EXPECT_EQ(sent.size(), capabilities == 0 ? 0U : 1U);
        for (const Frame& frame : sent) {
            EXPECT_EQ(base::debug(decode_clipboard_wire(frame.payload)), "Err(Chunk(TextTooLarge(262145)))");
        }
    }
}

TEST_F(ClipboardExchangeTest, ReportsARefusingClipboardToTheController) {
    abilities = kTakesChunks;
    clipboard->refuses = true;
    EXPECT_EQ(send_in_chunks(1, "x", "NSPasteboard setString failed"), ClipboardAckStatus::Rejected);
    ClipboardExchange without(session.link, abilities, nullptr, now);
    const Bytes text = ClipboardChunkSender::create(1, "x", now)->poll(now).front();
    EXPECT_EQ(without.receive(text, now).error(), "this host has no clipboard");
    EXPECT_EQ(ClipboardChunkAck::decode(session.sent_one(PayloadType::ClipboardText))->status,
              ClipboardAckStatus::Rejected);
}

TEST_F(ClipboardExchangeTest, AcceptsWholeTextsOnlyFromControllersWithoutChunkSupport) {
    EXPECT_EQ(receive_whole("a"), "single-frame text before the controller stated its capabilities: dropped");
    abilities = kTakesChunks;
    EXPECT_EQ(receive_whole("a"), "single-frame text from a controller that orders transfers: dropped");
    abilities = HostInfoRequestBody{};
    EXPECT_EQ(receive_whole("a"), "ok");
    EXPECT_EQ(clipboard->text(), "a");
    EXPECT_EQ(send_in_chunks(1, "b"), ClipboardAckStatus::Complete);
    EXPECT_EQ(receive_whole("a"), "single-frame text after chunked transfers: dropped");
    EXPECT_EQ(receive({}), "bad payload: Empty");
}

}  // namespace
}  // namespace quillomar::host

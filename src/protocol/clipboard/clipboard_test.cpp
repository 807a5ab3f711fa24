#include "protocol/clipboard/clipboard.h"

#include <gmock/gmock.h>

#include "base/testing/vectors.h"
#include "crypto/suite.h"

namespace quillomar::protocol {
namespace {

using testing::Json;
using testing::vector_bytes;

ClipboardWire message_of(const std::string& type, const Json& fields) {
    if (type == "ClipboardPayload") {
        return ClipboardPayload::new_text(std::string(text_of(vector_bytes(fields.at("text"))))).value();
    }
    if (type == "ClipboardChunkAck") {
        std::uint32_t transfer_id = fields.at("transfer_id");
        if (fields.contains("received")) {
            return ClipboardChunkAck::partial(transfer_id, fields.at("received").get<std::vector<bool>>());
        }
        return ClipboardChunkAck{transfer_id, fields.at("status").get<ClipboardAckStatus>()};
    }
    ClipboardChunk chunk;
    chunk.chunk_flags = fields.at("chunk_flags");
    chunk.transfer_id = fields.at("transfer_id");
    chunk.total_bytes = fields.at("total_bytes");
    chunk.chunk_size = fields.at("chunk_size");
    chunk.chunk_count = fields.at("chunk_count");
    chunk.chunk_index = fields.at("chunk_index");
    Bytes digest = vector_bytes(fields.at("text_sha256"));
    std::copy(digest.begin(), digest.end(), chunk.text_sha256.begin());
    chunk.data = vector_bytes(fields.at("data"));
    return chunk;
}

TEST(Clipboard, MatchesTheTestVectors) {
    for (const Json& vector : testing::load_vectors("vectors/clipboard.json")) {
        std::string name = vector.at("name");
        SCOPED_TRACE(name);
        if (vector.contains("error")) {
            auto message = decode_clipboard_wire(vector_bytes(vector.at("bytes")));
            ASSERT_FALSE(message);
            EXPECT_THAT(base::debug(message.error()),
                        ::testing::HasSubstr(vector.at("error").get<std::string>()));
            continue;
        }
        ClipboardWire message = message_of(name.substr(0, name.find(':')), vector.at("fields"));
        Bytes encoded = std::visit([](const auto& m) { return m.encode().value(); }, message);
        if (vector.contains("bytes")) {
            EXPECT_EQ(base::to_hex(encoded), vector.at("bytes").get<std::string>());
        } else {
            EXPECT_EQ(encoded.size(), vector.at("length").get<std::size_t>());
            EXPECT_EQ(base::to_hex(crypto::default_suite().transcript_hash(encoded)),
                      vector.at("sha256").get<std::string>());
        }
        EXPECT_EQ(decode_clipboard_wire(encoded).value(), message);
    }
}

TEST(Clipboard, ChecksTheTextEncodingOnlyWhenRead) {
    Bytes encoded = ClipboardPayload::new_text("\xC3\x28").value().encode().value();
    EXPECT_EQ(base::debug(ClipboardPayload::decode(encoded).value().text()), "Err(InvalidUtf8)");
    EXPECT_EQ(base::debug(ClipboardPayload::new_text(std::string(kMaxClipboardTextLen + 1, 'a'))),
              "Err(ContentTooLarge(262145))");
    EXPECT_EQ(base::debug(decode_clipboard_wire({})), "Err(Empty)");
}

TEST(Clipboard, ChunkIndexMustBeBelowTheCount) {
    ClipboardChunk chunk{.total_bytes = 1, .chunk_count = 1, .data = {'a'}};
    EXPECT_TRUE(chunk.check());
    chunk.chunk_index = 1;
    EXPECT_EQ(base::debug(chunk.check()), "Err(IndexOutOfRange { index: 1, count: 1 })");
}

}  // namespace
}  // namespace quillomar::protocol

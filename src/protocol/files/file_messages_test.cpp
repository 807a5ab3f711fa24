#include "protocol/files/file_messages.h"

#include "base/testing/vectors.h"

namespace quillomar::protocol {
namespace {

using testing::Json;
using testing::vector_bytes;

/// Encodes the fields of a test vector and decodes the result. Returns the encoded bytes.
Bytes round_trip(const std::string& type, const Json& fields) {
    auto body = [](const auto& message) {
        FileResult<Bytes> encoded = message.encode_body();
        EXPECT_EQ(message.decode_body(encoded.value()).value(), message);
        return *encoded;
    };
    auto text = [&](const char* name) {
        std::string value = fields.at(name);
        return value.starts_with("hex:") ? std::string(text_of(vector_bytes(value))) : value;
    };
    if (type == "FileMessage") {
        FilePrefix prefix{fields.at("transfer_id"), fields.at("prefix_word"), fields.at("prefix_byte")};
        auto message =
            FileMessage::create(fields.at("payload_type"), prefix, vector_bytes(fields.at("body"))).value();
        Bytes encoded = message.encode().value();
        EXPECT_EQ(FileMessage::decode(message.payload_type, encoded).value(), message);
        return encoded;
    }
    if (type == "FileBlock") {
        FilePrefix prefix{fields.at("transfer_id"), 0, fields.at("prefix_byte")};
        auto block = FileBlock::build(prefix, fields.at("block_index"), fields.at("offset"),
                                      fields.at("negotiated_size"), vector_bytes(fields.at("data")))
                         .value();
        EXPECT_EQ(FileBlock::decode(block.encode()).value(), block);
        return block.encode();
    }
    if (type == "FileOpen") {
        return body(FileOpen{fields.at("capabilities"), fields.at("jobs"), fields.at("file_bytes"),
                             fields.at("queued_bytes")});
    }
    if (type == "FileListDir") {
        return body(FileListDir{text("root"), text("path"), fields.at("cursor"), fields.at("page_size"),
                                fields.at("include_hidden") != 0, fields.at("recursive") != 0,
                                fields.at("max_depth"), fields.at("max_files"), fields.at("max_bytes")});
    }
    if (type == "FileListDirResult") {
        FileListDirResult result{text("root"), text("path"), {}, fields.at("next_cursor")};
        for (const Json& entry : fields.at("entries")) {
            result.entries.push_back({entry.at("name"), entry.at("path"), entry.at("kind"), entry.at("size"),
                                      entry.at("value"), entry.at("flag") != 0, entry.at("read_only") != 0});
        }
        return body(result);
    }
    if (type == "FileReadRequest") {
        return body(FileReadRequest{text("root"), text("path"), text("name"), fields.at("size")});
    }
    if (type == "FileDigest") {
        return body(FileDigest{fields.at("size"), fields.at("value"), fields.at("kind"),
                               vector_bytes(fields.at("digest"))});
    }
    EXPECT_EQ(type, "FileBlockAck");
    return body(FileBlockAck{fields.at("acked_index"), fields.at("acked_bytes")});
}

std::string error_of(const std::string& type, ByteView bytes) {
    if (type == "FileBlock") return base::debug(FileBlock::decode(bytes));
    if (type == "FileListDirResult") return base::debug(FileListDirResult::decode_body(bytes));
    if (type == "FileReadRequest") return base::debug(FileReadRequest::decode_body(bytes));
    EXPECT_EQ(type, "FileDone");
    return base::debug(FileDone::decode_body(bytes));
}

TEST(FileMessages, MatchTheTestVectors) {
    for (const Json& vector : testing::load_vectors("vectors/files.json")) {
        std::string name = vector.at("name");
        std::string type = name.substr(0, name.find(':'));
        SCOPED_TRACE(name);
        if (vector.contains("error")) {
            std::string error = error_of(type, vector_bytes(vector.at("bytes")));
            EXPECT_TRUE(error.starts_with("Err(" + vector.at("error").get<std::string>())) << error;
        } else {
            EXPECT_EQ(base::to_hex(round_trip(type, vector.at("fields"))),
                      vector.at("bytes").get<std::string>());
        }
    }
}

TEST(FileMessages, OversizedValuesAreRejectedNotTruncated) {
    auto create = [](PayloadType type, std::size_t len) { return FileMessage::create(type, {}, Bytes(len)); };
    EXPECT_EQ(create(PayloadType::FileError, 1312)->encode()->size(), 1326U);
    EXPECT_EQ(base::debug(create(PayloadType::FileError, 1313)),
              "Err(NonBlockTooLarge { actual: 1327, max: 1326 })");
    EXPECT_EQ(base::debug(create(PayloadType::FileBlock, 1)),
              "Err(NotFilePayload { payload_type: FileBlock })");

    FileReadRequest request{std::string(768, 'r'), "", "", 0};
    EXPECT_TRUE(request.encode_body());
    request.name = std::string(769, 'n');
    EXPECT_EQ(base::debug(request.encode_body()), "Err(StringTooLarge { actual: 769, max: 768 })");

    FileListDirResult page{"", "", std::vector<FileListEntry>(64), 0};
    EXPECT_EQ(FileListDirResult::decode_body(page.encode_body().value()).value(), page);
    page.entries.emplace_back();
    EXPECT_EQ(base::debug(page.encode_body()), "Err(TooManyEntries { actual: 65, max: 64 })");

    FileDone done{1, kFileDigestSha256, Bytes(32)};
    EXPECT_EQ(FileDone::decode_body(done.encode_body().value()).value(), done);
    done.digest.resize(65);
    EXPECT_EQ(base::debug(done.encode_body()), "Err(DigestTooLarge { actual: 65, max: 64 })");

    EXPECT_TRUE(FileBlock::build({}, 0, 1, 1025, Bytes(1024)));
    EXPECT_EQ(base::debug(FileBlock::build({}, 0, 0, 9999, Bytes(1025))),
              "Err(BlockDataTooLarge { actual: 1025, max: 1024 })");
    std::uint64_t last = ~std::uint64_t{0};
    EXPECT_FALSE(FileBlock::build({}, 0, last, last, Bytes(2)));
}

TEST(FileMessages, BodiesMustHaveTheExactLength) {
    FileReadRequest request;
    Bytes body = request.encode_body().value();
    ASSERT_EQ(body.size(), 14U);
    body.push_back(0);
    EXPECT_EQ(base::debug(FileReadRequest::decode_body(body)),
              "Err(BlockDataLengthMismatch { declared: 14, actual: 15 })");

    Bytes decision = FileWriteDecision{FileWriteDecision::kAccept, 7, "a.txt"}.encode_body().value();
    EXPECT_EQ(FileWriteDecision::decode_body(decision)->offset, 7U);
    for (std::size_t len = 0; len < decision.size(); ++len) {
        EXPECT_FALSE(FileWriteDecision::decode_body(ByteView(decision).first(len))) << len;
    }
    decision[0] = 3;
    EXPECT_EQ(base::debug(FileWriteDecision::decode_body(decision)), "Err(UnknownEnum { value: 3 })");
    EXPECT_FALSE(FileOpen::decode_body(Bytes(20)));
    EXPECT_FALSE(FileBlockAck::decode_body(Bytes(15)));
}

TEST(FileMessages, OtherMessagesAreRejected) {
    auto decode = [](PayloadType type, std::size_t len) {
        Bytes payload(len);
        payload[0] = 1;
        return base::debug(FileMessage::decode(type, payload));
    };
    EXPECT_EQ(decode(PayloadType::FileDone, 13), "Err(TooShort { actual: 13 })");
    EXPECT_EQ(decode(PayloadType::FileDone, 1327), "Err(NonBlockTooLarge { actual: 1327, max: 1326 })");
    EXPECT_EQ(decode(PayloadType::FileBlock, 44), "Err(NotFilePayload { payload_type: FileBlock })");
    EXPECT_EQ(decode(PayloadType::InputAck, 44), "Err(NotFilePayload { payload_type: InputAck })");
    EXPECT_EQ(base::debug(FileMessage::decode(PayloadType::FileDone, Bytes(14))),
              "Err(BadVersion { version: 0 })");
    EXPECT_EQ(base::debug(FileBlock::decode(Bytes(44))), "Err(BadVersion { version: 0 })");

    FileListDirResult page{"", "", {{"a", "a", 4}}, 0};
    EXPECT_EQ(base::debug(FileListDirResult::decode_body(page.encode_body().value())),
              "Err(UnknownEnum { value: 4 })");
}

TEST(FileMessages, OlderControllersOmitTheListingLimits) {
    FileListDir request{"home", "docs", 64, 32, true, false, 0, 0, 0};
    Bytes body = request.encode_body().value();
    for (std::size_t left_out : {0, 14, 15}) {
        EXPECT_EQ(FileListDir::decode_body(ByteView(body).first(body.size() - left_out)).value(), request);
    }
    for (std::size_t left_out : {1, 13, 16}) {
        EXPECT_FALSE(FileListDir::decode_body(ByteView(body).first(body.size() - left_out)));
    }
}

}  // namespace
}  // namespace quillomar::protocol

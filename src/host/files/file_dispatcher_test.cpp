#include "host/files/file_dispatcher.h"

#include <gmock/gmock.h>

#include <fstream>

#include "base/channel.h"
#include "base/files.h"
#include "base/testing/eventually.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::host {
namespace {

namespace fs = std::filesystem;
using namespace protocol;
using namespace std::chrono_literals;
using ::testing::ElementsAre;

Bytes content(std::size_t size) {
    Bytes bytes(size);
    for (std::size_t i = 0; i < size; ++i) bytes[i] = static_cast<std::uint8_t>(i * i >> 7);
    return bytes;
}
Bytes sha256(ByteView bytes) {
    crypto::Sha256 hasher;
    hasher.update(bytes);
    const crypto::Hash hash = hasher.finish();
    return {hash.begin(), hash.end()};
}

/// A controller that exchanges messages with the dispatcher without a network, using a simulated clock.
class FileDispatcherTest : public ::testing::Test {
 protected:
    static constexpr FilePrefix kPrefix{.transfer_id = 7, .flags = FilePrefix::kWantsFlowControl};

    static FileAccess access(const fs::path& folder) {
        return {.token = "docs",
                .root = std::make_shared<const RootedDir>(RootedDir::open(folder, true).value()),
                .write_allowed = true,
                .inbound_accept = true};
    }
    void write(const fs::path& name, const Bytes& bytes) const {
        std::ofstream(folder / name, std::ios::binary) << text_of(bytes);
    }

    template <typename Body>
    std::vector<std::string> send(PayloadType type, const Body& body, FilePrefix prefix = kPrefix) {
        Bytes encoded;
        if constexpr (requires { body.encode_body().value(); }) {
            encoded = body.encode_body().value();
        } else {
            encoded = body.encode_body();
        }
        return say_raw(type, std::move(encoded), prefix);
    }
    /// Sends a message. Returns the names of the answers, or the text of a FileError.
    std::vector<std::string> say_raw(PayloadType type, Bytes body, FilePrefix prefix = kPrefix) {
        dispatcher.handle_message({type, prefix, std::move(body)}, now);
        return answers();
    }
    std::vector<std::string> answers() {
        std::vector<std::string> names;
        for (FilePayload& payload : dispatcher.take_outbox()) {
            last = std::move(payload);
            const bool error = last.type == PayloadType::FileError;
            names.push_back(error ? std::string(text_of(message().body)) : base::debug(last.type));
        }
        return names;
    }
    FileMessage message() const { return FileMessage::decode(last.type, last.payload).value(); }

    std::vector<std::string> read(const std::string& path, FilePrefix prefix = kPrefix) {
        return send(PayloadType::FileReadRequest, FileReadRequest{"docs", path, "name", 0}, prefix);
    }
    /// Waits for a digest, and returns the answers that follow.
    std::vector<std::string> digested() {
        auto done = digests.recv_until(base::monotonic_now() + testing::kTimeout);
        if (!done) return {"no digest"};
        dispatcher.on_digest(done->first, std::move(done->second), now);
        return answers();
    }
    std::vector<std::string> accept(FilePrefix prefix = kPrefix) {
        return send(PayloadType::FileWriteDecision, FileWriteDecision{.name = "name"}, prefix);
    }

    testing::TemporaryFolder folder;
    base::Channel<std::pair<std::uint64_t, FileDigestJob::Outcome>> digests;
    FileDispatcher dispatcher{access(folder.path()), false,
                              [this](std::uint64_t job, FileDigestJob::Outcome outcome) {
                                  digests.send({job, std::move(outcome)});
                              }};
    Instant now = base::monotonic_now();
    FilePayload last{};
};

TEST_F(FileDispatcherTest, SendsAFileDespitePacketLoss) {
    const Bytes file = content(300'000);
    write("report", file);
    EXPECT_THAT(read("report"), ElementsAre());
    EXPECT_THAT(read("report"), ElementsAre()) << "the digest is being computed";
    EXPECT_THAT(digested(), ElementsAre("FileDigest"));
    EXPECT_THAT(read("report"), ElementsAre("FileDigest")) << "the offer was lost";
    EXPECT_EQ(message().prefix.flags, FilePrefix::kHasFlowControl);
    EXPECT_EQ(FileDigest::decode_body(message().body)->digest, sha256(file));
    EXPECT_THAT(accept(), ElementsAre());
    EXPECT_THAT(accept(), ElementsAre());

    FileProgress progress{.size = file.size()};
    FileReorderBuffer reorder;
    Bytes received;
    std::optional<FileDone> done;
    const Instant outage = now + 50ms;
    for (int packets = 0; !done; now += 5ms) {
        ASSERT_LT(packets, 10'000);
        dispatcher.pump(16'384, now);
        for (const FilePayload& payload : dispatcher.take_outbox()) {
            if (payload.type == PayloadType::FileDone) {
                done =
                    FileDone::decode_body(FileMessage::decode(payload.type, payload.payload)->body).value();
                break;
            }
            ASSERT_EQ(payload.type, PayloadType::FileBlock);
            if (++packets % 7 == 3 || (now >= outage && now < outage + 3s)) continue;  // lost
            std::vector<FileBlock> released;
            reorder.accept(progress, FileBlock::decode(payload.payload).value(), released).value();
            for (const FileBlock& block : released)
                received.insert(received.end(), block.data.begin(), block.data.end());
            if (packets % 11 == 3) continue;  // its acknowledgement is lost
            dispatcher.handle_message({PayloadType::FileBlockAck, kPrefix,
                                       FileBlockAck{progress.blocks - 1, progress.bytes}.encode_body()},
                                      now);
        }
    }
    EXPECT_EQ(received, file);
    EXPECT_EQ(done->digest, sha256(file));
    EXPECT_FALSE(dispatcher.busy());
    EXPECT_THAT(send(PayloadType::FileBlockAck, FileBlockAck{292, file.size()}), ElementsAre("FileDone"))
        << "repeated because the reply was lost";
    EXPECT_THAT(read("report"), ElementsAre("FileDone")) << "a duplicate request starts no new transfer";
    now += 61s;
    read("report");
    EXPECT_THAT(digested(), ElementsAre("FileDigest"));
}

TEST_F(FileDispatcherTest, ReportsWhyItRefusesARequest) {
    write("report", content(10));
    fs::create_symlink("report", folder / "link");
    std::ofstream(folder / "huge").close();
    fs::resize_file(folder / "huge", (1UL << 30) + 1);
    EXPECT_THAT(read("../report"), ElementsAre("path_denied"));
    EXPECT_THAT(read("link"), ElementsAre("path_denied"));
    EXPECT_THAT(read("huge"), ElementsAre("quota"));
    EXPECT_THAT(read("missing"), ElementsAre(R"(open read file: Io("entity not found"))"));
    EXPECT_THAT(send(PayloadType::FileReadRequest, FileReadRequest{"other", "report", "name", 0}),
                ElementsAre("unknown file root"));
    EXPECT_THAT(accept(), ElementsAre("unknown file transfer"));
    EXPECT_THAT(say_raw(PayloadType::FileListDirResult, {}), ElementsAre("unsupported host file message"));
    EXPECT_THAT(say_raw(PayloadType::FileOpen, {1}),
                ElementsAre(::testing::StartsWith("decode file open: ")));

    read("report");
    EXPECT_THAT(read("huge"), ElementsAre("duplicate file transfer id"));
    EXPECT_THAT(read("report", {.transfer_id = 8}), ElementsAre("file transfer job limit reached"));
    EXPECT_TRUE(digests.recv());
    EXPECT_THAT(say_raw(PayloadType::FileCancel, {}), ElementsAre());
    EXPECT_FALSE(dispatcher.busy());

    FileDispatcher closed({}, false, {});
    closed.handle_message({PayloadType::FileOpen, kPrefix, FileOpen{}.encode_body()}, now);
    last = closed.take_outbox().at(0);
    EXPECT_EQ(FileOpen::decode_body(message().body)->capabilities, 0);
    EXPECT_THAT(send(PayloadType::FileOpen, FileOpen{}), ElementsAre("FileOpenAck"));
    EXPECT_EQ(FileOpen::decode_body(message().body)->capabilities, 7);
}

TEST_F(FileDispatcherTest, SendsSeveralFilesAtOnceIfTheControllerSupportsIt) {
    EXPECT_THAT(send(PayloadType::FileOpen, FileOpen{.jobs = 100}), ElementsAre("FileOpenAck"));
    EXPECT_EQ(FileOpen::decode_body(message().body)->jobs, 8);
    std::vector<FilePrefix> prefixes;
    for (std::uint64_t id = 1; id <= 9; ++id) {
        const std::string name = std::to_string(id);
        write(name, content(3000));
        prefixes.push_back({.transfer_id = id, .flags = FilePrefix::kWantsFlowControl});
        if (id == 9) {
            EXPECT_THAT(read(name, prefixes.back()), ElementsAre("file transfer job limit reached"));
        } else {
            EXPECT_THAT(read(name, prefixes.back()), ElementsAre());
            EXPECT_THAT(digested(), ElementsAre("FileDigest"));
        }
    }
    for (int i = 0; i < 8; ++i) accept(prefixes[i]);
    dispatcher.pump(1 << 20, now);
    EXPECT_EQ(answers(), std::vector<std::string>(8 * 3, "FileBlock"));

    EXPECT_THAT(send(PayloadType::FileCancel, FileOpen{}, prefixes[0]), ElementsAre());
    EXPECT_THAT(
        send(PayloadType::FileWriteOffer, FileReadRequest{"docs", "in", "in", 1UL << 30}, prefixes[8]),
        ElementsAre("quota"))
        << "files in other states count towards the limit";
    EXPECT_THAT(read("9", prefixes[8]), ElementsAre());
}

TEST_F(FileDispatcherTest, FilesAreSentInOrderOnACongestedPath) {
    send(PayloadType::FileOpen, FileOpen{.jobs = 8});
    for (std::uint64_t id = 1; id <= 8; ++id) {
        const FilePrefix prefix{.transfer_id = id, .flags = FilePrefix::kWantsFlowControl};
        write(std::to_string(id), content(100'000));
        read(std::to_string(id), prefix);
        digested();
        accept(prefix);
    }
    std::vector<std::uint64_t> came;
    for (const Instant end = now + 90s; now < end; now += 100ms) {
        dispatcher.pump(1, now);
        for (const FilePayload& payload : dispatcher.take_outbox()) {
            if (payload.type != PayloadType::FileBlock) {
                ASSERT_EQ(payload.type, PayloadType::FileDone);
                came.push_back(FileMessage::decode(payload.type, payload.payload)->prefix.transfer_id);
                continue;
            }
            const FileBlock block = FileBlock::decode(payload.payload).value();
            dispatcher.handle_message({PayloadType::FileBlockAck, block.prefix,
                                       FileBlockAck{block.block_index, block.end()}.encode_body()},
                                      now);
        }
    }
    EXPECT_THAT(came, ElementsAre(1, 2, 3, 4, 5, 6, 7, 8));
}

/// The session handles acknowledgements only after it has encoded a video frame, which can take long.
TEST_F(FileDispatcherTest, FilesAreFastEvenIfAcknowledgementsAreHandledLate) {
    write("report", content(1'000'000));
    read("report");
    digested();
    accept();
    int rounds = 0;
    for (; dispatcher.busy() && rounds < 100; ++rounds) {
        dispatcher.pump(1'000'000, now);
        const Duration waited = rounds < 3 ? 0ms : 100ms;
        now += 1ms + waited;
        for (const FilePayload& payload : dispatcher.take_outbox()) {
            if (payload.type != PayloadType::FileBlock) continue;
            const FileBlock block = FileBlock::decode(payload.payload).value();
            dispatcher.handle_message({PayloadType::FileBlockAck, block.prefix,
                                       FileBlockAck{block.block_index, block.end()}.encode_body()},
                                      now, waited);
        }
    }
    EXPECT_LT(rounds, 15);
}

TEST_F(FileDispatcherTest, SendsAnyNumberOfFilesInSuccession) {
    write("empty", {});
    for (std::uint64_t id = 1; id <= 4200; ++id) {  // more than the host remembers
        read("empty", {.transfer_id = id});
        digested();
        accept({.transfer_id = id});
        dispatcher.pump(0, now);
        ASSERT_THAT(answers(), ElementsAre("FileDone")) << id;
    }
    EXPECT_THAT(send(PayloadType::FileBlockAck, FileBlockAck{}, {.transfer_id = 1000}),
                ElementsAre("FileDone"))
        << "the reply to an early transfer is still available";
}

TEST_F(FileDispatcherTest, GrowingFileIsSentAsItWasWhenOpened) {
    write("log", content(5000));
    SharedFile growing = RootedDir::open(folder.path(), false)->open_read("log").value();
    std::ofstream(folder / "log", std::ios::app) << "more";
    const auto job = FileDigestJob::start(std::move(growing),
                                          [this](auto outcome) { digests.send({0, std::move(outcome)}); });
    EXPECT_EQ(to_bytes(digests.recv()->second->sha256), sha256(content(5000)));
}

TEST_F(FileDispatcherTest, AbortsTheTransferOfAShrinkingFile) {
    write("log", content(5000));
    read("log");
    EXPECT_THAT(digested(), ElementsAre("FileDigest"));
    fs::resize_file(folder / "log", 100);
    accept();
    dispatcher.pump(1 << 20, now);
    EXPECT_THAT(answers(), ElementsAre("file read ended before negotiated size"));
    EXPECT_FALSE(dispatcher.busy());
}

TEST_F(FileDispatcherTest, PublishesAReceivedFileOnceItIsComplete) {
    const Bytes file = content(2500);
    const auto offer = [&] {
        return send(PayloadType::FileWriteOffer, FileReadRequest{"docs", "in.txt", "in.txt", file.size()});
    };
    const auto announce = [&](const Bytes& digest) {
        return send(PayloadType::FileDigest, FileDigest{.file_size = file.size(), .digest = digest});
    };
    const auto send_block = [&](std::uint64_t index) {
        const std::size_t offset = index * 1024;
        const ByteView data =
            ByteView(file).subspan(offset, std::min<std::size_t>(1024, file.size() - offset));
        dispatcher.handle_inbound(FileBlock::build(kPrefix, index, offset, file.size(), data).value(), now);
        return answers();
    };
    const auto finish = [&] {
        return send(PayloadType::FileDone, FileDone{.final_size = file.size(), .digest = sha256(file)});
    };

    EXPECT_THAT(offer(), ElementsAre());
    EXPECT_THAT(announce(sha256(file)), ElementsAre("FileWriteDecision"));
    EXPECT_THAT(announce(sha256(file)), ElementsAre("FileWriteDecision"));
    for (const std::uint64_t index : {2, 0, 1, 1})
        EXPECT_THAT(send_block(index), ElementsAre("FileBlockAck"));
    EXPECT_EQ(FileBlockAck::decode_body(message().body).value(), (FileBlockAck{2, file.size()}));
    EXPECT_THAT(finish(), ElementsAre("FileDone"));
    EXPECT_THAT(finish(), ElementsAre("FileDone")) << "the first reply was lost";
    EXPECT_EQ(base::read_file(folder / "in.txt", 1 << 20).value(), file);

    now += 61s;
    fs::remove(folder / "in.txt");
    offer();
    announce(sha256(content(9)));
    for (const std::uint64_t index : {0, 1, 2}) send_block(index);
    EXPECT_THAT(finish(), ElementsAre("inbound final digest mismatch"));
    EXPECT_TRUE(fs::is_empty(folder.path()));

    now += 61s;
    offer();
    announce(sha256(file));
    send_block(0);
    now += 30s;
    dispatcher.pump(0, now);
    EXPECT_FALSE(dispatcher.busy()) << "timed out";
    EXPECT_TRUE(fs::is_empty(folder.path()));
}

}  // namespace
}  // namespace quillomar::host

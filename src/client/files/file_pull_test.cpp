#include "client/files/file_pull.h"

#include <sys/xattr.h>

#include <fstream>
#include <future>

#include "base/hex.h"
#include "base/testing/refused_calls.h"
#include "base/testing/temporary_folder.h"
#include "client/files/file_pull_queue.h"
#include "client/files/pull_destination.h"
#include "client/testing/scripted_file_host.h"
#include "protocol/files/file_refusals.h"

namespace quillomar::client {
namespace {

namespace fs = std::filesystem;
using namespace protocol;

Bytes content(std::size_t size) {
    Bytes bytes(size);
    for (std::size_t i = 0; i < size; ++i) bytes[i] = static_cast<std::uint8_t>(i * i >> 7);
    return bytes;
}

struct Watch : QueuedPull {
    std::atomic<std::uint64_t> bytes = 0;
    std::atomic<std::uint64_t> cancel_at = ~std::uint64_t{0};
    std::promise<std::string> end;

    void on_progress(std::uint64_t done, std::uint64_t) override { bytes = done; }
    bool is_cancelled() override { return bytes >= cancel_at; }
    void on_end(std::expected<PulledFile, transport::ConnectError> outcome) override {
        end.set_value(outcome ? "done" : transport::message(outcome.error()));
    }
};

struct Pull : ::testing::Test {
    testing::ScriptedFileHost host;
    testing::TemporaryFolder folder;
    Watch watch;

    FilePullRequest request(std::uint64_t transfer_id = 10'000) const {
        return {.root = "shared",
                .path = "a/report",
                .folder = folder / "new",
                .name = "../report.",
                .expected_size = 1,  // the file has grown since
                .transfer_id = transfer_id};
    }
    /// Returns "done" or the error.
    std::string pull(const FilePullRequest& pull_request) { return pull_from(host, pull_request); }
    std::string pull_from(testing::ScriptedFileHost& from, const FilePullRequest& pull_request) {
        const auto pulled = pull_file_to_directory_observed(*from.transfers, pull_request, watch);
        return pulled ? "done" : transport::message(pulled.error());
    }
    std::string pull_while_serving() { return pull_while_serving(host); }
    std::string pull_while_serving(testing::ScriptedFileHost& from) {
        std::jthread serving([&](const std::stop_token& stop) { from.serve(stop); });
        return pull_from(from, request());
    }
    /// Ends the session once this many bytes have arrived.
    void disconnect_after(std::uint64_t bytes, testing::ScriptedFileHost& from) {
        from.loses = [this, bytes, &from](PayloadType) {
            if (watch.bytes >= bytes) from.transfers->end_session();
            return false;
        };
    }
    std::vector<std::string> files() const {
        std::vector<std::string> names;
        for (const auto& entry : fs::directory_iterator(folder / "new"))
            names.push_back(entry.path().filename());
        std::ranges::sort(names);
        return names;
    }
    Bytes received() const { return base::read_file(folder / "new/report", 1 << 30).value(); }
};

TEST_F(Pull, FilesArriveComplete) {
    for (const bool resends : {true, false}) {
        for (const std::size_t size : {0UL, 1UL, 200'001UL}) {
            host.resends = resends;
            host.file = content(size);
            EXPECT_EQ(pull_while_serving(), "done");
            EXPECT_EQ(received(), host.file);
            EXPECT_EQ(files(), std::vector<std::string>{"report"});
            fs::remove(folder / "new/report");
        }
    }
}

TEST_F(Pull, SurvivesLostMessages) {
    host.transfers->on_host_capabilities(HostInfoBody::kRepeatedFileRequests);
    host.file = content(300'000);
    int messages = 0;
    host.loses = [&, digests = 0, dones = 0](PayloadType type) mutable {
        if (type == PayloadType::FileDigest) return digests++ == 0;
        if (type == PayloadType::FileDone) return dones++ == 0;
        return ++messages % 10 == 3;
    };
    EXPECT_EQ(pull_while_serving(), "done");
    EXPECT_EQ(received(), host.file);
}

/// Tests invalid messages of the host after the read request.
TEST_F(Pull, FailsWithoutLeftoverFilesIfTheHostMisbehaves) {
    const Bytes file = content(10);
    const Bytes sha256 = to_bytes(crypto::default_suite().transcript_hash(file));
    struct Answer {
        PayloadType type;
        Bytes body;
    };
    const auto text = [](std::string_view words) { return to_bytes(bytes_of(words)); };
    const auto digest = [&](std::uint64_t size, std::uint8_t kind = kFileDigestSha256) {
        return Answer{
            PayloadType::FileDigest,
            FileDigest{.file_size = size, .digest_kind = kind, .digest = sha256}.encode_body().value()};
    };
    const auto done = [&](const Bytes& sum) {
        return Answer{PayloadType::FileDone, FileDone{10, kFileDigestSha256, sum}.encode_body().value()};
    };
    const auto block = [&](std::uint64_t index, std::uint64_t offset) {
        FileBlock made{{10'000}, index, offset, 10, file};
        made.data.resize(10 - offset);
        return Answer{PayloadType::FileBlock, made.encode()};
    };
    struct Case {
        std::vector<Answer> answers;
        std::string error;
        bool cancels;
    };
    const Case cases[] = {
        {{{PayloadType::FileError, text(" quota\n")}}, "protocol: quota", false},
        {{{PayloadType::FileError, text("no")}}, "protocol: file transfer aborted by host", false},
        {{{PayloadType::FileDone, {}}}, "protocol: expected file digest", true},
        {{{PayloadType::FileDigest, {1}}}, "protocol: file digest decode failed", true},
        {{digest(10, 2)}, "protocol: unsupported file digest", true},
        {{digest(10), digest(11)}, "protocol: unexpected file payload", true},
        {{digest(10), {PayloadType::FileError, text("gone")}},
         "protocol: file transfer aborted by host: gone",
         false},
        {{digest(10), done(sha256)},
         "protocol: file done state violation: StateViolation { state: Accepted, payload_type: FileDone } "
         "(received 0 of 10 bytes)",
         true},
        {{digest(10), block(0, 3)},
         "protocol: file block state violation: NonContiguousBlock { expected: 0, actual: 3 } (host without "
         "file flow control does not resend blocks; inbound file queue drops this session: 0)",
         true},
        {{digest(10), block(0, 0), done(Bytes(32))}, "protocol: file final digest mismatch", false},
    };
    for (const Case& one : cases) {
        auto outcome = std::async(std::launch::async, [&] { return pull(request()); });
        ASSERT_EQ(host.receive()->payload_type, PayloadType::FileReadRequest);
        for (const Answer& answer : one.answers) {
            if (answer.type != PayloadType::FileBlock) {
                host.send(answer.type, 10'000, answer.body);
            } else {
                host.transfers->on_payload(answer.type, answer.body);
            }
        }
        EXPECT_EQ(outcome.get(), one.error);
        ASSERT_TRUE(host.transfers->send_file_message({PayloadType::FileOpen, {}, {}}));  // last message
        bool cancelled = false;
        while (const auto message = host.receive()) {
            if (message->payload_type == PayloadType::FileOpen) break;
            cancelled |= message->payload_type == PayloadType::FileCancel;
        }
        EXPECT_EQ(cancelled, one.cancels) << one.error;
        EXPECT_EQ(files(), std::vector<std::string>{});
    }
}

TEST_F(Pull, DoesntTouchOtherFiles) {
    const auto write = [this](const char* name) {
        ASSERT_TRUE(base::store_file(folder / "new" / name, bytes_of("mine")));
    };
    fs::create_directory(folder / "new");
    write(".report.part");
    host.file = content(5000);
    EXPECT_EQ(pull_while_serving(), "done");
    EXPECT_EQ(files(), (std::vector<std::string>{".report.part", "report"}));
    EXPECT_EQ(pull(request()), "protocol: pull destination already exists");

    fs::remove(folder / "new/report");
    host.loses = [&](PayloadType type) {
        if (type == PayloadType::FileDone) write("report");  // while the transfer runs
        return false;
    };
    EXPECT_EQ(pull_while_serving(), "io: File exists (os error 17)");
    EXPECT_EQ(text_of(received()), "mine");
    EXPECT_EQ(files(), (std::vector<std::string>{".report.part", "report"}));

    for (const char* name : {".report.part", "report"}) fs::remove(folder / "new" / name);
    host.loses = [](PayloadType) { return false; };
    EXPECT_EQ(pull_while_serving(), "done");
    fs::rename(folder / "new/report", folder / "new/.report.part");
    host.file = content(6000);
    EXPECT_EQ(pull_while_serving(), "done");
    EXPECT_EQ(files(), (std::vector<std::string>{".report.part", "report"}))
        << "the user has renamed the first";
}

TEST_F(Pull, StopsWhenTheObserverCancels) {
    host.file = content(1'000'000);
    watch.cancel_at = 100'000;
    EXPECT_EQ(pull_while_serving(), "protocol: file transfer cancelled");
    EXPECT_LT(watch.bytes, 200'000u);
    EXPECT_EQ(files(), std::vector<std::string>{});
}

TEST_F(Pull, ContinuesInTheNextSession) {
    const Bytes file = content(500'000);
    Bytes changed = file;
    changed.back() ^= 1;
    struct Case {
        const char* name;
        const Bytes& next_file;
        bool damaged;
        bool continues;
        std::string outcome;
        std::vector<std::string> files;
    };
    const Case cases[] = {
        {"same file", file, false, true, "done", {"report"}},
        {"changed file", changed, false, false, "done", {"report"}},
        {"damaged partial file", file, true, true, "protocol: file final digest mismatch", {}},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(one.name);
        testing::ScriptedFileHost first, next;
        next.transfers->on_host_capabilities(HostInfoBody::kRepeatedFileRequests);
        first.file = file;
        watch.bytes = 0;
        disconnect_after(200'000, first);
        EXPECT_EQ(pull_while_serving(first), "protocol: file payload timeout");
        ASSERT_EQ(files(), std::vector<std::string>{".report.part"});
        const std::uint64_t bytes = fs::file_size(folder / "new/.report.part");
        EXPECT_GE(bytes, 200'000u);
        if (one.damaged) std::fstream(folder / "new/.report.part", std::ios::in | std::ios::out).put('x');

        next.file = one.next_file;
        EXPECT_EQ(pull_while_serving(next), one.outcome);
        EXPECT_EQ(next.start_offset, one.continues ? bytes : 0);
        ASSERT_EQ(files(), one.files);
        if (one.files.empty()) continue;
        EXPECT_EQ(received(), one.next_file);
        fs::remove(folder / "new/report");
    }
}

TEST_F(Pull, ContinuesAfterTheHostWasSilent) {
    testing::ScriptedFileHost silent(3s), next;
    silent.file = next.file = content(500'000);
    silent.loses = [this](PayloadType) { return watch.bytes >= 200'000; };
    EXPECT_EQ(pull_while_serving(silent), "protocol: file payload timeout");
    EXPECT_FALSE(silent.transfers->session_ended());
    ASSERT_EQ(files(), std::vector<std::string>{".report.part"});
    const std::uint64_t bytes = fs::file_size(folder / "new/.report.part");

    EXPECT_EQ(pull_while_serving(next), "done");
    EXPECT_EQ(next.start_offset, bytes);
    EXPECT_EQ(next.read_requests, 1) << "this host doesn't support repeated requests";
    EXPECT_EQ(received(), next.file);
}

TEST_F(Pull, WorksOnExfat) {
    host.file = content(500'000);
    testing::on_exfat([&] {
        EXPECT_EQ(pull_while_serving(), "done");
        EXPECT_EQ(received(), host.file);
        EXPECT_EQ(pull(request()), "protocol: pull destination already exists");

        fs::remove(folder / "new/report");
        watch.bytes = 0;
        disconnect_after(200'000, host);
        EXPECT_EQ(pull_while_serving(), "protocol: file payload timeout");
        EXPECT_EQ(files(), std::vector<std::string>{}) << "it couldn't be recognized later";
    });
}

struct Queue : Pull {
    FilePullQueue queue{host.transfers};
    std::vector<std::shared_ptr<Watch>> watches;

    /// Adds a download. Ids start at 1.
    void add(std::uint64_t size = 0) {
        FilePullRequest pull_request = request(watches.size() + 1);
        pull_request.name = std::to_string(pull_request.transfer_id);
        pull_request.expected_size = size;
        watches.push_back(std::make_shared<Watch>());
        queue.add(pull_request, watches.back());
    }
    std::string end(std::size_t id) { return watches[id - 1]->end.get_future().get(); }
    /// Returns the id of the next requested file, or 0 if there is none.
    std::uint64_t next_request() {
        while (const auto message = host.receive()) {
            if (message->payload_type == PayloadType::FileReadRequest) return message->prefix.transfer_id;
        }
        return 0;
    }
};

TEST_F(Queue, FetchesFilesOneByOne) {
    for (int file = 0; file < 4; ++file) add();
    EXPECT_TRUE(queue.cancel(3));
    EXPECT_EQ(end(3), "protocol: file transfer cancelled");
    EXPECT_EQ(next_request(), 1u);
    host.refuse(1, kFileJobLimitReached);
    EXPECT_EQ(next_request(), 1u) << "the request to a busy host is repeated";
    EXPECT_TRUE(queue.cancel(1));
    EXPECT_EQ(end(1), "protocol: file transfer channel closed");
    EXPECT_EQ(next_request(), 2u);
    host.refuse(2, "path_denied");
    EXPECT_EQ(end(2), "protocol: path_denied");
    EXPECT_EQ(next_request(), 4u);
    host.transfers->end_session();
    EXPECT_EQ(end(4), "protocol: file payload timeout");
}

TEST_F(Queue, FetchesSmallFilesTogetherFromAHostThatSendsSeveral) {
    host.transfers->on_open({.jobs = 3});
    for (const std::uint64_t size : {1000, 0, 1000, 1000, 5'000'000, 1000}) add(size);
    std::set<std::uint64_t> asked;
    for (int file = 0; file < 3; ++file) asked.insert(next_request());
    EXPECT_EQ(asked, (std::set<std::uint64_t>{1, 2, 3}));
    EXPECT_TRUE(queue.cancel(2));
    EXPECT_EQ(next_request(), 4u);
    for (const std::uint64_t id : {1, 3}) {
        host.refuse(id, "path_denied");
        EXPECT_EQ(end(id), "protocol: path_denied");
    }
    host.refuse(4, "path_denied");
    EXPECT_EQ(next_request(), 5u) << "after the other files";
    host.refuse(5, "path_denied");
    EXPECT_EQ(next_request(), 6u);
}

TEST(PullDestination, ContinuesOnlyAbandonedPartialFiles) {
    const testing::TemporaryFolder folder;
    const auto open = [&](const char* name) {
        return open_partial_file(folder.path(), name, crypto::Hash{1}, 10).value();
    };
    const auto interrupt = [&](const char* name) {
        PartialFile partial = open(name);
        ASSERT_TRUE(partial.can_be_continued);
        ASSERT_TRUE(base::write_all(partial.file.file(), bytes_of("text")));
        partial.file.keep();
    };
    interrupt("a");
    {
        const PartialFile running = open("a");
        EXPECT_EQ(running.bytes, 4u);
        EXPECT_EQ(open("a").file.temporary(), folder / ".a.2.part");
        EXPECT_TRUE(prepare_destination(folder.path(), "a.part")) << "a remote file can have this name";
    }
    EXPECT_FALSE(fs::exists(folder / ".a.part"));

    for (const char* name : {"a", "b", "new"}) interrupt(name);
    fs::rename(folder / ".a.part", folder / ".mine.part");
    EXPECT_EQ(open("mine").file.temporary(), folder / ".mine.2.part")
        << "the user has renamed the partial file";
    for (const char* name : {".mine.part", ".b.part"})
        fs::last_write_time(folder / name, fs::file_time_type::clock::now() - std::chrono::days(8));
    remove_old_partial_files(folder.path());
    EXPECT_TRUE(fs::exists(folder / ".mine.part"));
    EXPECT_TRUE(fs::exists(folder / ".new.part"));
    EXPECT_FALSE(fs::exists(folder / ".b.part"));
}

TEST(PullDestination, ContinuesPartialFilesOfEarlierVersions) {
    const testing::TemporaryFolder folder;
    const auto open = [&] { return open_partial_file(folder.path(), "a", crypto::Hash{1}, 10).value(); };
    {
        PartialFile partial = open();
        ASSERT_TRUE(base::write_all(partial.file.file(), bytes_of("text")));
        partial.file.keep();
    }
    fs::rename(folder / ".a.part", folder / "a.part");
    EXPECT_EQ(open().bytes, 0U) << "a file of the user";
    const std::string mark = base::to_hex(crypto::Hash{1}) + "a.part";
    ASSERT_EQ(::setxattr((folder / "a.part").c_str(), "user.quillomar.download", mark.data(), mark.size(), 0),
              0);
    EXPECT_EQ(open().bytes, 4U);
    EXPECT_FALSE(fs::exists(folder / "a.part"));
}

TEST(PullDestination, NamesCanBeAsLongAsTheFileSystemAllows) {
    const testing::TemporaryFolder folder;
    std::string name = "x";
    while (name.size() < 255) name += "é";
    ASSERT_TRUE(prepare_destination(folder.path(), name));
    PartialFile partial = open_partial_file(folder.path(), name, {}, 10).value();
    const std::string partial_name = partial.file.temporary().filename();
    EXPECT_EQ(partial_name, "." + name.substr(0, 249) + ".part") << "no character is cut in half";
    EXPECT_TRUE(complete_partial_file(partial));
    EXPECT_TRUE(fs::exists(folder / name));
    EXPECT_EQ(transport::message(prepare_destination(folder.path(), name + "x").error()),
              "io: File name too long (os error 36)");
}

TEST(PullDestination, NamesAreMadeSafe) {
    const std::pair<const char*, const char*> cases[] = {
        {"../x", "x"},
        {" report.pdf. ", "report.pdf"},
        {"a\u202Efdp.exe", "afdp.exe"},
        {"a/b:c\\d\n\u0085", "abcd"},
        {"CONSOLE", "CONSOLE"},
        {"\xFFx", "x"},
        {"con.txt", "protocol: reserved pull destination name"},
        {"LpT3", "protocol: reserved pull destination name"},
        {" .. ", "protocol: unsafe pull destination name"},
    };
    for (const auto& [name, expected] : cases) {
        const auto safe = sanitize_pull_basename(name);
        EXPECT_EQ(safe ? *safe : transport::message(safe.error()), expected);
    }
    testing::TemporaryFolder folder;
    EXPECT_TRUE(preflight_destination_space(folder.path(), 1));
    EXPECT_EQ(transport::message(preflight_destination_space(folder.path(), ~std::uint64_t{0}).error()),
              "protocol: destination disk free below file limit");
}

}  // namespace
}  // namespace quillomar::client

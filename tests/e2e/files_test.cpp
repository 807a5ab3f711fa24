#include <gmock/gmock.h>
#include <sys/stat.h>

#include <fstream>
#include <future>
#include <random>

#include "base/files.h"
#include "client/connect/connect.h"
#include "client/connect/host_version_floor.h"
#include "fixture.h"

namespace quillomar::e2e {
namespace {

namespace fs = std::filesystem;

/// A download whose progress can be observed, and that can be cancelled.
struct Pull : client::QueuedPull {
    std::atomic<bool> cancelled = false;
    std::atomic<std::uint64_t> start_offset = 0;
    std::promise<void> begins;
    std::promise<std::string> end;

    void on_progress(std::uint64_t bytes, std::uint64_t) override {
        if (!std::exchange(reported_, true)) start_offset = bytes;
        if (bytes > start_offset && !std::exchange(started_, true)) begins.set_value();
    }
    bool is_cancelled() override { return cancelled; }
    void on_end(std::expected<client::PulledFile, transport::ConnectError> outcome) override {
        end.set_value(outcome ? "ok" : transport::message(outcome.error()));
    }

 private:
    bool reported_ = false, started_ = false;
};

class FilesTest : public HostTest {
 protected:
    void write(const fs::path& name, std::size_t size) const {
        Bytes bytes(size);
        std::mt19937 random(static_cast<unsigned>(size));
        std::ranges::generate(bytes, [&] { return static_cast<std::uint8_t>(random()); });
        fs::create_directories((shared_ / name).parent_path());
        std::ofstream(shared_ / name, std::ios::binary) << text_of(bytes);
    }
    Bytes read(const fs::path& file) const { return base::read_file(file, 1 << 30).value(); }

    std::unique_ptr<client::Session> connect() const {
        client::ConnectParams request;
        request.host_id = host_id;
        request.direct_address = base::SocketAddress::parse(address);
        request.device_signing_key =
            crypto::Secret32(std::span<const std::uint8_t, 32>(Bytes(32, std::uint8_t{1})));
        request.timeout = testing::kTimeout;
        auto session = client::connect_blocking_with_controller_custody(request).value();
        session->start_data_plane(kWidth, kHeight, client::current_host_floor_policy()).value();
        return session;
    }
    std::shared_ptr<Pull> pull(client::Session& session, const std::string& name, std::uint64_t transfer_id) {
        auto pull = std::make_shared<Pull>();
        session.pull_file(
            {.root = "shared", .path = name, .folder = here.path(), .name = name, .transfer_id = transfer_id},
            pull);
        return pull;
    }

    testing::TemporaryFolder here;
};

TEST_F(FilesTest, FolderArrivesWithItsContents) {
    for (std::size_t i = 0; i < 100; ++i)
        write("docs/" + std::to_string(i % 7) + "/file " + std::to_string(i), 37 * i);
    write("docs/Ελλάδα/世界.txt", 3'000'000);
    fs::create_symlink("/etc/passwd", shared_ / "link");
    ASSERT_EQ(::mkfifo((shared_ / "pipe").c_str(), 0666), 0);

    RemoteControl controller(host_id, address, key(1));
    ASSERT_EQ(controller.connect_result, "ok");
    EXPECT_EQ(controller.execute("fetch docs " + here.path().string()), "ok");
    std::size_t files = 0;
    for (const auto& entry : fs::recursive_directory_iterator(shared_ / "docs")) {
        if (!entry.is_regular_file()) continue;
        EXPECT_EQ(read(entry.path()), read(here / fs::relative(entry.path(), shared_.path()))) << entry;
        ++files;
    }
    EXPECT_EQ(files, 101U);

    EXPECT_TRUE(testing::takes_less_than(5s, [&] {
        EXPECT_EQ(controller.execute("fetch link " + here.path().string()),
                  "failed: link: protocol: path_denied");
        EXPECT_EQ(controller.execute("fetch pipe " + here.path().string()),
                  "failed: pipe: protocol: file transfer aborted by host");
    }));
}

TEST_F(FilesTest, InterruptedFileContinuesInTheNextSession) {
    write("large", 50'000'000);
    auto session = connect();
    const auto cancelled = pull(*session, "large", 1);
    cancelled->begins.get_future().wait();
    cancelled->cancelled = true;
    EXPECT_EQ(cancelled->end.get_future().get(), "protocol: file transfer cancelled");
    EXPECT_TRUE(fs::is_empty(here.path()));

    // The same controller connects again in the middle of a transfer and takes over the session.
    const auto interrupted = pull(*session, "large", 2);
    interrupted->begins.get_future().wait();
    const auto next = connect();
    session.reset();
    EXPECT_NE(interrupted->end.get_future().get(), "ok");
    const std::uint64_t left = fs::file_size(here / ".large.part");
    EXPECT_GT(left, 0U);
    const auto continued = pull(*next, "large", 2);
    EXPECT_EQ(continued->end.get_future().get(), "ok");
    EXPECT_EQ(continued->start_offset, left);
    EXPECT_EQ(read(here / "large"), read(shared_ / "large"));
}

TEST_F(FilesTest, InterruptedFileContinuesAfterAControllerCrash) {
    write("large", 50'000'000);
    const fs::path partial = here / ".large.part";
    const auto inode = [](const fs::path& file) {
        struct stat status{};
        return ::stat(file.c_str(), &status) == 0 && status.st_size > 0 ? status.st_ino : 0;
    };
    RemoteControl killed(host_id, address, key(1));
    killed.send_line("fetch large " + here.path().string());
    ASSERT_TRUE(testing::eventually("the file starts to arrive", [&] { return inode(partial) != 0; }));
    killed.kill();
    const ino_t left = inode(partial);
    ASSERT_NE(left, 0U);

    RemoteControl next(host_id, address, key(1));
    EXPECT_EQ(next.execute("fetch large " + here.path().string()), "ok");
    EXPECT_EQ(inode(here / "large"), left);
    EXPECT_EQ(read(here / "large"), read(shared_ / "large"));
}

}  // namespace
}  // namespace quillomar::e2e

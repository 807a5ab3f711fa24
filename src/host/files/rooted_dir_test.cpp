#include "host/files/rooted_dir.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <fstream>
#include <set>

#include "base/testing/refused_calls.h"
#include "base/testing/temporary_folder.h"
#include "host/files/directory_listing.h"
#include "host/files/inbound_file.h"
#include "host/files/stale_partials.h"

namespace quillomar::host {
namespace {

namespace fs = std::filesystem;
using namespace protocol;
using namespace std::string_literals;
using namespace std::chrono_literals;

class SharedFolder : public ::testing::Test {
 protected:
    void write(const fs::path& name, std::string_view text = "text") const {
        fs::create_directories((folder / name).parent_path());
        std::ofstream(folder / name) << text;
    }
    /// Backdates a file.
    void age(const fs::path& name, std::chrono::seconds age) const {
        fs::last_write_time(folder / name, fs::file_time_type::clock::now() - age);
    }
    RootedDir root(bool writable = true) const { return RootedDir::open(folder.path(), writable).value(); }
    std::string read_error(std::string_view path) const {
        const auto file = root().open_read(path);
        return file ? "none" : base::debug(file.error());
    }
    static FileListDir request(std::string path, std::uint16_t page_size) {
        FileListDir request;
        request.path = std::move(path);
        request.page_size = page_size;
        return request;
    }
    /// Returns the entries of all pages of a listing.
    std::vector<FileListEntry> list(FileListDir request) const {
        std::vector<FileListEntry> entries;
        do {
            const auto page = list_directory(root(), request).value();
            EXPECT_TRUE(page.encode_body().value().size() <= FileMessage::kMaxBodyLen);
            entries.insert(entries.end(), page.entries.begin(), page.entries.end());
            request.cursor = page.next_cursor;
        } while (request.cursor != 0);
        return entries;
    }

    testing::TemporaryFolder folder;
};

TEST_F(SharedFolder, OpensOnlyRegularFilesInsideIt) {
    write("a/b/report", "0123456789");
    write("secret");
    fs::create_symlink("a/b/report", folder / "link");
    fs::create_symlink("a", folder / "linked");
    fs::create_symlink("/etc", folder / "etc");
    // Opening the pipe would block until there is a writer.
    ASSERT_EQ(::mkfifo((folder / "pipe").c_str(), 0666), 0);

    EXPECT_EQ(root().open_read("a/b/report")->size, 10U);
    EXPECT_EQ(read_error("link"), "SymlinkDenied");
    EXPECT_EQ(read_error("linked/b/report"), "SymlinkDenied");
    EXPECT_EQ(read_error("etc/passwd"), "SymlinkDenied");
    EXPECT_EQ(read_error("pipe"), "NotRegularFile");
    EXPECT_EQ(read_error("a"), "NotRegularFile");
    EXPECT_EQ(read_error(""), "UnsafePathComponent");
    EXPECT_EQ(read_error("secret/x"), "NotDirectory");
    EXPECT_EQ(read_error("a/missing"), R"(Io("entity not found"))");
    EXPECT_EQ(base::debug(RootedDir::open(folder / "secret", false).error()), "NotDirectory");
}

TEST_F(SharedFolder, IsListedPageByPage) {
    std::set<std::string> expected;
    for (int i = 0; i < 300; ++i) {
        const std::string name = "folder/file " + std::to_string(i) + std::string(i % 50, 'x');
        write(name, std::string(i, 'x'));
        expected.insert(name);
    }
    write("folder/.hidden");
    write("folder/con");
    const auto entries = list(request("./folder", 200));
    std::set<std::string> listed;
    for (const FileListEntry& entry : entries) {
        listed.insert(entry.path);
        EXPECT_EQ("folder/" + entry.name, entry.path);
        EXPECT_EQ(entry.size, std::stoul(entry.name.substr(5)));
    }
    EXPECT_EQ(listed, expected);
    EXPECT_EQ(entries.size(), expected.size()) << "no entry is listed twice";
    FileListDir with_hidden = request("folder", 64);
    with_hidden.include_hidden = true;
    EXPECT_EQ(list(with_hidden).size(), 301U);

    constexpr std::chrono::sys_seconds kThen(1'700'000'000s);
    fs::last_write_time(folder / "folder", std::chrono::file_clock::from_sys(kThen));
    EXPECT_EQ(list(request("", 1)).at(0).modified, 1'700'000'000U);
}

TEST_F(SharedFolder, ListsFilesWhoseNamesItRefusesToOpen) {
    write("10:30");
    write("10\n30");
    write("draft.");
    std::set<std::string> listed;
    for (const FileListEntry& entry : list(request("", 64))) listed.insert(entry.path);
    EXPECT_EQ(listed, (std::set<std::string>{"10:30", "1030", "draft."}));
    EXPECT_EQ(read_error("10:30"), "UnsafeFileName");
}

TEST_F(SharedFolder, IsListedRecursively) {
    write("a/1");
    write("a/b/2");
    write("a/b/c/3", std::string(2000, 'x'));
    write("a/10:30/nobody looks here");
    fs::create_symlink(".", folder / "a/loop");
    FileListDir tree = request("a", 2);
    tree.recursive = true;
    tree.max_depth = 2;
    std::vector<std::string> paths;
    for (const auto& entry : list(tree)) {
        paths.push_back(entry.path + ":" + std::to_string(entry.kind));
    }
    EXPECT_THAT(paths, ::testing::UnorderedElementsAre("a/1:0", "a/b:1", "a/b/2:0", "a/b/c:1", "a/loop:2",
                                                       "a/10:30:1"));

    auto error = [&](const char* path, std::uint16_t page_size, std::uint32_t max_files,
                     std::uint64_t max_bytes) {
        FileListDir recursive_request = request(path, page_size);
        recursive_request.recursive = true;
        recursive_request.max_files = max_files;
        recursive_request.max_bytes = max_bytes;
        const auto page = list_directory(root(), recursive_request);
        return page ? "none" : page.error().text;
    };
    EXPECT_EQ(error("", 0, 0, 0), "list page limit: PageLimitExceeded");
    EXPECT_EQ(error("", 9, 3, 0), "recursive file count limit reached");
    EXPECT_EQ(error("", 9, 0, 1000), "recursive byte limit reached");
    EXPECT_EQ(error("a/loop/b", 9, 0, 0), "open recursive list dir: SymlinkDenied");
}

TEST_F(SharedFolder, ReceivedFilesAppearOnlyWhenComplete) {
    fs::create_directory(folder / "inbox");
    const auto names = [&] {
        std::set<std::string> found;
        for (const auto& entry : fs::directory_iterator(folder / "inbox"))
            found.insert(entry.path().filename());
        return found;
    };
    {
        auto file = InboundFile::create_new(root(), "inbox/report.", 5, 77).value();
        EXPECT_EQ(names(), std::set<std::string>{"report.77.part"});
        file.write(bytes_of("hello")).value();
        EXPECT_TRUE(file.commit());
    }
    EXPECT_EQ(names(), std::set<std::string>{"report"});
    const std::string longest(255, 'n');
    EXPECT_TRUE(InboundFile::create_new(root(), "inbox/" + longest, 0, 77).value().commit());
    EXPECT_TRUE(fs::remove(folder / "inbox" / longest));
    const auto error = [](const auto& result) { return result ? "none" : base::debug(result.error()); };
    EXPECT_EQ(error(InboundFile::create_new(root(), "inbox/report", 5, 78)), R"(Io("already_exists"))");
    fs::create_symlink("nowhere", folder / "link");
    EXPECT_EQ(error(InboundFile::create_new(root(), "link", 5, 78)), "SymlinkDenied");
    EXPECT_EQ(error(InboundFile::create_new(root(false), "inbox/new", 5, 78)), "NotWritable");
    EXPECT_EQ(error(InboundFile::create_new(root(), "inbox/new", std::uint64_t{1} << 60, 78)),
              "DiskPreflightFailed");
    {
        auto late = InboundFile::create_new(root(), "inbox/new", 5, 79).value();
        write("inbox/new", "somebody else's");
        EXPECT_EQ(error(late.commit()), R"(Io("already_exists"))");
    }
    EXPECT_EQ(names(), (std::set<std::string>{"new", "report"}));
    EXPECT_EQ(fs::file_size(folder / "inbox/new"), 15U);
}

TEST_F(SharedFolder, ReceivesFilesOnExfat) {
    testing::on_exfat([&] {
        auto file = InboundFile::create_new(root(), "report", 5, 1).value();
        EXPECT_EQ(fs::file_size(folder / "report.1.part"), 0U) << "nothing writes zeros to reserve space";
        ASSERT_TRUE(file.write(bytes_of("hello")));
        EXPECT_TRUE(file.commit());

        auto late = InboundFile::create_new(root(), "late", 5, 2).value();
        ASSERT_TRUE(late.write(bytes_of("hello")));
        write("late", "somebody else's");
        EXPECT_EQ(base::debug(late.commit().error()), R"(Io("already_exists"))");
    });
    EXPECT_EQ(fs::file_size(folder / "report"), 5U);
    EXPECT_EQ(fs::file_size(folder / "late"), 15U);
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 2);
}

TEST_F(SharedFolder, CleanupKeepsTheUsersOwnFiles) {
    for (const char* name : {"video.1.part", "deep/er/y.txt.123.part", "own.part"}) {
        write(name);
        age(name, 1h);
    }
    EXPECT_EQ(remove_stale_partials(root(), {}), 0U);
    EXPECT_FALSE(InboundFile::create_new(root(), "video", 5, 1)) << "a partial file with this name exists";
    EXPECT_TRUE(fs::exists(folder / "video.1.part"));
}

TEST_F(SharedFolder, CleanupRemovesStalePartialFiles) {
    fs::create_directory(folder / "inbox");
    for (const std::string name : {"inbox/old", "fresh", "renamed"}) {
        const fs::path partial = folder / (name + ".5.part");
        {
            const auto file = InboundFile::create_new(root(), name, 5, 5).value();
            fs::rename(partial, folder / "survivor");  // the destructor would remove it
        }
        fs::rename(folder / "survivor", partial);
    }
    if (!InboundFile::is_partial(Directory::open(folder.path()).value(), "fresh.5.part")) {
        GTEST_SKIP() << "file system without extended attributes";
    }
    fs::rename(folder / "renamed.5.part", folder / "mine.5.part");
    for (const char* name : {"inbox/old.5.part", "mine.5.part"}) age(name, 41s);
    age("fresh.5.part", 10s);
    EXPECT_EQ(remove_stale_partials(root(false), {}), 0U);
    EXPECT_EQ(remove_stale_partials(root(), {}), 1U);
    EXPECT_FALSE(fs::exists(folder / "inbox/old.5.part"));
    EXPECT_TRUE(InboundFile::create_new(root(), "fresh", 5, 5)) << "the same transfer can restart";
}

}  // namespace
}  // namespace quillomar::host

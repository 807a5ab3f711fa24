#include "host/service/end_session_folder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <fstream>

#include "base/clock.h"
#include "base/testing/scoped_full_disk.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::host {
namespace {

namespace fs = std::filesystem;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

struct EndSessionFolderTest : ::testing::Test {
    testing::TemporaryFolder home;
    const EndSessionFolder folder{home / "end-session"};

    void put(const std::string& name, const std::string& text, Duration age = 0s) const {
        const fs::path file = folder.path() / name;
        std::ofstream(file) << text;
        const auto written = fs::file_time_type::clock::now() - age;
        fs::last_write_time(file, std::chrono::time_point_cast<fs::file_time_type::duration>(written));
    }
    std::vector<std::string> names() const {
        std::vector<std::string> names;
        for (const auto& entry : fs::directory_iterator(folder.path()))
            names.push_back(entry.path().filename());
        return names;
    }
};

TEST_F(EndSessionFolderTest, TransfersARequestAndItsAnswer) {
    EXPECT_THAT(folder.poll_end_session_requests(), IsEmpty());
    EXPECT_FALSE(fs::exists(folder.path())) << "the daemon must not create the folder";

    const std::string request = folder.create_request().value();
    EXPECT_THAT(folder.poll_end_session_requests(), ElementsAre(request));
    EXPECT_THAT(folder.poll_end_session_requests(), IsEmpty());
    EXPECT_FALSE(folder.withdraw_request(request));
    EXPECT_FALSE(folder.take_answer(request));
    folder.publish_end_session_ack(request, {"ended", "ended the session"});
    EXPECT_EQ(folder.take_answer(request), (EndSessionFolder::Answer{"ended", "ended the session"}));
    EXPECT_THAT(names(), IsEmpty());

    const std::string unheard = folder.create_request().value();
    EXPECT_TRUE(folder.withdraw_request(unheard));
    EXPECT_THAT(folder.poll_end_session_requests(), IsEmpty());
}

TEST_F(EndSessionFolderTest, WorksOnAFullDisk) {
    const testing::ScopedFullDisk full;
    const std::string request = folder.create_request().value();
    EXPECT_THAT(folder.poll_end_session_requests(), ElementsAre(request));
    folder.publish_end_session_ack(request, {"ended", "ended the session"});
    EXPECT_EQ(folder.take_answer(request)->status, "ending") << "the result couldn't be stored";
}

TEST_F(EndSessionFolderTest, IgnoresForeignFiles) {
    ASSERT_TRUE(ensure_private_dir(folder.path()));
    const std::string id(32, 'a');
    put("req-" + id, "end-session " + std::string(32, 'b'));
    put("req-" + std::string(32, 'b'), "end-session " + std::string(32, 'b') + std::string(600, ' '));
    put("req-" + std::string(32, 'c'), "end-session " + std::string(32, 'c'), 10s);
    fs::create_symlink("/dev/zero", folder.path() / ("req-" + std::string(32, 'd')));
    ASSERT_EQ(::mkfifo((folder.path() / ("req-" + std::string(32, 'e'))).c_str(), 0600), 0);
    put("req-" + std::string(32, 'F'), "end-session " + std::string(32, 'F'));
    EXPECT_THAT(folder.poll_end_session_requests(), IsEmpty());
    EXPECT_THAT(names(), ElementsAre("req-" + std::string(32, 'F')));
}

TEST_F(EndSessionFolderTest, RemovesAbandonedRequests) {
    ASSERT_TRUE(ensure_private_dir(folder.path()));
    for (const char* name : {"req-x", "resp-x", "staging-x", "claimed-x", "other"}) put(name, "", 31s);
    put("resp-y", "", 28s);
    folder.poll_end_session_requests();
    EXPECT_THAT(names(), ::testing::UnorderedElementsAre("other", "resp-y"));
    folder.clear_end_session_dir();
    EXPECT_THAT(names(), ElementsAre("other"));
}

TEST_F(EndSessionFolderTest, ReadsSixteenRequestsAtATime) {
    for (int i = 0; i < 17; ++i) ASSERT_TRUE(folder.create_request());
    EXPECT_EQ(folder.poll_end_session_requests().size(), 16u);
    EXPECT_EQ(folder.poll_end_session_requests().size(), 1u);
}

TEST_F(EndSessionFolderTest, MustBePrivate) {
    fs::create_directory(folder.path());
    ::chmod(folder.path().c_str(), 0755);
    EXPECT_THAT(folder.create_request().error(),
                HasSubstr("is accessible to other users (mode 755); refusing"));
    ::testing::internal::CaptureStderr();
    EXPECT_THAT(folder.poll_end_session_requests(), IsEmpty());
    EXPECT_THAT(::testing::internal::GetCapturedStderr(),
                HasSubstr("[daemon] end-session requests ignored: " + folder.path().string()));

    fs::rename(folder.path(), home / "private");
    ::chmod((home / "private").c_str(), 0700);
    fs::create_directory_symlink(home / "private", folder.path());
    EXPECT_THAT(folder.create_request().error(), HasSubstr("is not a directory"));
}

}  // namespace
}  // namespace quillomar::host

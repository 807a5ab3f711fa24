/*
 * Runs small shell commands to check the streams, variables, limit of open files and exit status
 * of child processes.
 */
#include "base/child_process.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>

#include "base/files.h"
#include "base/open_file_limit.h"
#include "base/poll.h"
#include "base/testing/eventually.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::base {
namespace {

TEST(ChildProcess, HasItsOwnStreamsAndEnvironment) {
    testing::TemporaryFolder folder;
    const std::vector<std::string> command{"sh", "-c", "cat; echo $NAME; echo oops >&2; exit 3"};
    const ChildStreams streams{.input = "/dev/null", .errors = folder / "errors", .pipe_output = true};
    // The second run shows that the error file is appended to, not replaced.
    for (int i = 0; i < 2; ++i) {
        auto child = ChildProcess::start(command, streams, {{"PATH=/usr/bin:/bin", "NAME=value"}});
        ASSERT_TRUE(child) << child.error().message();
        // The input is empty, so `cat` adds nothing before the variable's value.
        EXPECT_EQ(text_of(read_file(child->output(), 100).value()), "value\n");
        EXPECT_EQ(child->wait().code(), 3);
        // wait() has already collected the status, so exited() must return the stored one.
        EXPECT_EQ(child->exited()->text(), "exit status: 3");
    }
    EXPECT_EQ(read_text_file(folder / "errors", 100), "oops\noops\n");
    EXPECT_FALSE(ChildProcess::start({"/no/such/program"}));
}

TEST(ChildProcess, HasTheUsualLimitOfOpenFiles) {
    rlimit before;
    ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &before), 0);
    // Lowers just the soft limit, because a process without privileges couldn't raise the hard one
    // again.
    const rlimit usual{.rlim_cur = 200, .rlim_max = before.rlim_max};
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &usual), 0);
    raise_open_file_limit();
    std::vector<FileDescriptor> files;
    files.reserve(300);
    // With a limit of 200, the last of these 300 descriptors would be invalid.
    for (int i = 0; i < 300; ++i) files.emplace_back(::fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, 0));
    EXPECT_TRUE(files.back());

    // start() restores the limit when the program already runs, so the shell sleeps before it
    // reads the limit.
    const auto child = ChildProcess::start({"sh", "-c", "sleep 0.1; ulimit -n"}, {.pipe_output = true});
    EXPECT_EQ(text_of(read_file(child->output(), 100).value()), "200\n");
    ::setrlimit(RLIMIT_NOFILE, &before);
}

TEST(ChildProcess, ReportsItsExit) {
    auto child = ChildProcess::start({"sleep", "60"});
    ASSERT_TRUE(child);
    EXPECT_FALSE(child->exited());
    // A deadline of now turns the wait into a mere check that the descriptor isn't readable yet.
    EXPECT_EQ(wait_for_input({child->descriptor()}, monotonic_now()), false);
    child->signal(SIGTERM);
    EXPECT_EQ(wait_for_input({child->descriptor()}, monotonic_now() + testing::kTimeout), true);
    // exited() doesn't block, but the readable descriptor shows that the status is there.
    const auto status = child->exited();
    ASSERT_TRUE(status);
    EXPECT_EQ(status->text(), "signal: 15");
    EXPECT_FALSE(status->success() || status->code());
}

}  // namespace
}  // namespace quillomar::base

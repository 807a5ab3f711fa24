#include "base/log_streams.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <utility>

#include "base/file_descriptor.h"

namespace quillomar::base {
namespace {

/// Prints a hundred long lines to standard error, redirected to `descriptor`.
void print_much_to(int descriptor) {
    const FileDescriptor standard_error(::dup(STDERR_FILENO));
    ::dup2(descriptor, STDERR_FILENO);
    for (int i = 0; i < 100; ++i) fmt::print(stderr, "{:10000}\n", i);
    ::dup2(standard_error.get(), STDERR_FILENO);
}

TEST(LogStreams, StuckOrMissingReaderDoesntBlockOrEndTheProgram) {
    FILE* const streams[] = {stdout, stderr};
    detach_from_log_readers();

    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);
    FileDescriptor stuck_reader(ends[0]);
    const FileDescriptor writer(ends[1]);
    print_much_to(writer.get());
    stuck_reader.reset();
    print_much_to(writer.get());

    const FileDescriptor full_disk(::open("/dev/full", O_WRONLY));
    EXPECT_NO_THROW(print_much_to(full_disk.get()));

    ::testing::internal::CaptureStderr();
    fmt::print(stderr, "still {}\n", "here");
    EXPECT_EQ(::testing::internal::GetCapturedStderr(), "still here\n");

    date_log_lines();
    ::testing::internal::CaptureStderr();
    fmt::print(stderr, "one line ");
    fmt::print(stderr, "in two parts\nanother\n");
    EXPECT_THAT(
        ::testing::internal::GetCapturedStderr(),
        ::testing::MatchesRegex("20..-..-..T..:..:..\\.... one line in two parts\n20[^ ]+ another\n"));

    int details[2];
    ASSERT_EQ(::pipe(details), 0);
    const FileDescriptor details_reader(details[0]), details_writer(details[1]);
    write_indented_lines_to(details_writer.get());
    ::testing::internal::CaptureStderr();
    fmt::print(stderr, "    a detail ");
    fmt::print(stderr, "in two parts\n");
    fmt::print(stderr, "important\n");
    EXPECT_THAT(::testing::internal::GetCapturedStderr(), ::testing::MatchesRegex("20[^ ]+ important\n"));
    write_indented_lines_to(STDERR_FILENO);
    std::array<char, 100> detail;
    const ssize_t length = ::read(details_reader.get(), detail.data(), detail.size());
    EXPECT_THAT(std::string(detail.data(), static_cast<std::size_t>(std::max<ssize_t>(length, 0))),
                ::testing::MatchesRegex("20[^ ]+     a detail in two parts\n"));

    ::testing::internal::CaptureStdout();
    fmt::print("{}", "a line of standard output\n");
    std::fflush(stdout);
    EXPECT_THAT(::testing::internal::GetCapturedStdout(),
                ::testing::MatchesRegex("20[^ ]+ a line of standard output\n"));

    std::fclose(std::exchange(stdout, streams[0]));
    std::fclose(std::exchange(stderr, streams[1]));
}

}  // namespace
}  // namespace quillomar::base

#include "host/service/end_session_folder.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>

#include "base/clock.h"
#include "base/hex.h"
#include "base/stored_file.h"
#include "base/strings.h"
#include "base/utf8.h"
#include "crypto/suite.h"
#include "transport/identity.h"

namespace quillomar::host {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t kMaxFileSize = 512;
constexpr std::size_t kMaxRequests = 16;  ///< per poll
constexpr std::size_t kMaxEntries = 4096, kMaxEntriesAtStart = 16384;
constexpr auto kMaxRequestAge = 10s;  ///< older requests are ignored, because their process no longer waits
constexpr auto kMaxFileAge = 30s;

template <std::size_t N>
std::string random_id() {
    std::array<std::uint8_t, N> bytes;
    crypto::fill_random(bytes);
    return base::to_hex(bytes);
}

bool is_request_id(std::string_view text) {
    return text.size() == 32 &&
           std::ranges::all_of(text, [](char c) { return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'f'); });
}

std::string request_text(const std::string& request) { return "end-session " + request; }

bool is_protocol_file(std::string_view name) {
    constexpr std::string_view kPrefixes[] = {"req-", "resp-", "staging-", "claimed-"};
    return std::ranges::any_of(kPrefixes, [&](std::string_view prefix) { return name.starts_with(prefix); });
}

/// Returns the time since the file was written. Negative if the clock was set back.
std::chrono::nanoseconds age(const struct stat& status) {
    const auto written =
        std::chrono::seconds(status.st_mtim.tv_sec) + std::chrono::nanoseconds(status.st_mtim.tv_nsec);
    return std::chrono::system_clock::now().time_since_epoch() - written;
}

/// Returns the content of a small regular file that is younger than `max_age`.
std::optional<std::string> read_message(const fs::path& path, std::chrono::nanoseconds max_age) {
    const auto file = base::open_file(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
    struct stat status{};
    if (!file || ::fstat(file->get(), &status) != 0 || !S_ISREG(status.st_mode) || age(status) >= max_age) {
        return std::nullopt;
    }
    const auto bytes = base::read_file(*file, kMaxFileSize);
    if (!bytes || !base::is_utf8(*bytes)) return std::nullopt;
    return std::string(base::trim(text_of(*bytes)));
}

Outcome<std::string> write_message(const fs::path& staging, const fs::path& target, const std::string& text) {
    const auto explained = [](std::string_view doing, const fs::path& path, const base::IoError& error) {
        return fail(fmt::format("{} {}: {}", doing, path.string(), error.message()));
    };
    auto file = base::open_file(staging, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW, 0600);
    if (!file) return explained("write", staging, file.error());
    base::PendingFile message(*std::move(file), staging, target);
    auto written = base::write_all(message.file(), bytes_of(text + "\n"));
    if (written) written = base::flush_to_disk(message.file());
    // If the disk is full, publishes an empty file. Its name contains the important part.
    if (!written && ::ftruncate(message.file().get(), 0) != 0)
        return explained("write", staging, written.error());
    const auto published = message.publish();
    return published ? Outcome<std::string>() : explained("publish", target, published.error());
}

}  // namespace

Outcome<std::string> ensure_private_dir(const fs::path& folder) {
    if (::mkdir(folder.c_str(), 0700) != 0 && errno != EEXIST) {
        return fail(fmt::format("create {}: {}", folder.string(), base::IoError::last().message()));
    }
    struct stat status{};
    if (::lstat(folder.c_str(), &status) != 0) {
        return fail(fmt::format("{}: {}", folder.string(), base::IoError::last().message()));
    }
    if (!S_ISDIR(status.st_mode)) return fail(folder.string() + " is not a directory");
    if (status.st_uid != ::geteuid()) {
        return fail(fmt::format("{} is owned by uid {}, not this process (uid {})", folder.string(),
                                status.st_uid, ::geteuid()));
    }
    if ((status.st_mode & 077) != 0) {
        return fail(fmt::format("{} is accessible to other users (mode {:o}); refusing", folder.string(),
                                status.st_mode & 0777));
    }
    return {};
}

std::expected<EndSessionFolder, std::string> EndSessionFolder::for_this_host() {
    const auto key = transport::DeviceIdentity::default_host_path();
    if (!key) return fail("host state path: " + transport::message(key.error()));
    return EndSessionFolder(key->parent_path() / "end-session");
}

std::expected<std::string, std::string> EndSessionFolder::create_request() const {
    TRY_DO(ensure_private_dir(path_));
    std::string request = random_id<16>();
    TRY_DO(write_message(path_ / ("staging-" + request), path_ / ("req-" + request), request_text(request)));
    return request;
}

std::optional<EndSessionFolder::Answer> EndSessionFolder::take_answer(const std::string& request) const {
    const fs::path file = path_ / ("resp-" + request);
    const auto text = read_message(file, std::chrono::nanoseconds::max());
    if (!text) return std::nullopt;
    std::error_code ignored;
    fs::remove(file, ignored);
    if (text->empty())
        return Answer{"ending", "the daemon has taken the request; there was no disk space for its answer"};
    const std::size_t space = std::min(text->find(' '), text->size());
    return Answer{text->substr(0, space), text->substr(std::min(space + 1, text->size()))};
}

bool EndSessionFolder::withdraw_request(const std::string& request) const {
    return ::unlink((path_ / ("req-" + request)).c_str()) == 0;
}

void EndSessionFolder::clear_end_session_dir() const {
    std::error_code error;
    if (!fs::exists(fs::symlink_status(path_, error)) || !ensure_private_dir(path_)) return;
    std::size_t seen = 0;
    for (fs::directory_iterator entry(path_, error), end; !error && entry != end && seen < kMaxEntriesAtStart;
         entry.increment(error), ++seen) {
        if (is_protocol_file(entry->path().filename().string())) ::unlink(entry->path().c_str());
    }
}

std::vector<std::string> EndSessionFolder::poll_end_session_requests() const {
    std::vector<std::string> requests;
    std::error_code error;
    if (!fs::exists(fs::symlink_status(path_, error))) return requests;
    if (const auto usable = ensure_private_dir(path_); !usable) {
        fmt::print(stderr, "[daemon] end-session requests ignored: {}\n", usable.error());
        return requests;
    }
    std::size_t seen = 0;
    for (fs::directory_iterator entry(path_, error), end; !error && entry != end && seen < kMaxEntries;
         entry.increment(error), ++seen) {
        const std::string name = entry->path().filename().string();
        if (!is_protocol_file(name)) continue;
        const std::string request = name.substr(name.find('-') + 1);
        if (name.starts_with("req-") && is_request_id(request)) {
            // If several daemons are running, only the one whose rename succeeds handles the request.
            const fs::path claimed = path_ / ("claimed-" + request);
            if (requests.size() == kMaxRequests || ::rename(entry->path().c_str(), claimed.c_str()) != 0)
                continue;
            const auto text = read_message(claimed, kMaxRequestAge);
            ::unlink(claimed.c_str());
            if (text == "" || text == request_text(request)) requests.push_back(request);
            continue;
        }
        struct stat status{};
        if (::lstat(entry->path().c_str(), &status) == 0 && age(status) >= kMaxFileAge) {
            ::unlink(entry->path().c_str());
        }
    }
    return requests;
}

void EndSessionFolder::publish_end_session_ack(const std::string& request, const Answer& answer) const {
    const std::string staging = fmt::format("staging-resp-{}-{}", request, random_id<8>());
    (void)write_message(path_ / staging, path_ / ("resp-" + request), answer.status + " " + answer.detail);
}

}  // namespace quillomar::host

#include "base/stored_file.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/random.h>
#include <sys/stat.h>

#include <array>

#include "base/end_process.h"
#include "base/hex.h"
#include "base/secret_file.h"

namespace quillomar::base {
namespace {

namespace fs = std::filesystem;
using Step = StoreError::Step;

constexpr mode_t kOwnerOnly = 0600;
constexpr mode_t kGroupAndOthers = 077;

Outcome<IoError> outcome(int result) {
    if (result != 0) return fail(IoError::last());
    return {};
}

constexpr std::string_view kTemporary = ".tmp-";

/// Returns the beginning of the names of all temporary files for this file.
std::string temporary_prefix(const fs::path& target) {
    return "." + target.filename().string() + std::string(kTemporary);
}

fs::path temporary_name(const fs::path& target) {
    std::array<std::uint8_t, 8> random;
    if (::getentropy(random.data(), random.size()) != 0)
        end_process("the system's random source failed: " + IoError::last().message());
    return folder_of(target) / (temporary_prefix(target) + to_hex(random));
}

Outcome<StoreError> write_and_flush(const FileDescriptor& file, const fs::path& path, ByteView bytes) {
    if (auto written = write_all(file, bytes); !written)
        return fail(StoreError{Step::Write, path, written.error()});
    if (auto flushed = flush_to_disk(file); !flushed)
        return fail(StoreError{Step::Flush, path, flushed.error()});
    return {};
}

using Publish = Outcome<IoError> (PendingFile::*)();

std::expected<PendingFile, StoreError> begin(const fs::path& path, mode_t mode) {
    const fs::path folder = folder_of(path);
    if (auto made = create_folders(folder); !made)
        return fail(StoreError{Step::MakeFolder, folder, made.error()});
    auto pending = PendingFile::create(path, mode);
    if (!pending) return fail(StoreError{Step::Create, path, pending.error()});
    return *std::move(pending);
}

Outcome<StoreError> store(const fs::path& path, ByteView bytes, mode_t mode, Publish publish) {
    TRY(PendingFile pending, begin(path, mode));
    TRY_DO(write_and_flush(pending.file(), pending.temporary(), bytes));
    if (auto published = (pending.*publish)(); !published)
        return fail(StoreError{Step::Publish, path, published.error()});
    return {};
}

bool is_older(const fs::path& path, Duration age) {
    std::error_code failed;
    auto written = fs::last_write_time(path, failed);
    return !failed && fs::file_time_type::clock::now() - written > age;
}

template <typename Test>
std::vector<std::string> remove_stale(const fs::path& folder, Duration age, const Test& is_temporary) {
    std::vector<std::string> kept;
    std::error_code failed;
    fs::directory_iterator entries(folder, failed);
    for (; !failed && entries != fs::directory_iterator(); entries.increment(failed)) {
        const fs::path& entry = entries->path();
        if (!is_temporary(entry.filename().string())) continue;
        if (age > 0s && !is_older(entry, age)) continue;
        if (::unlink(entry.c_str()) != 0 && errno != ENOENT) kept.push_back(entry.string());
    }
    if (failed) kept.push_back(fmt::format("cannot list {} ({})", folder.string(), failed.message()));
    return kept;
}

}  // namespace

Outcome<StoreError> store_file(const fs::path& path, ByteView bytes, mode_t mode) {
    return store(path, bytes, mode, &PendingFile::publish);
}

Outcome<StoreError> store_file_without_sync(const fs::path& path, ByteView bytes, mode_t mode) {
    TRY(PendingFile pending, begin(path, mode));
    if (auto written = write_all(pending.file(), bytes); !written)
        return fail(StoreError{Step::Write, pending.temporary(), written.error()});
    if (auto replaced = pending.replace(); !replaced)
        return fail(StoreError{Step::Publish, path, replaced.error()});
    return {};
}

Outcome<StoreError> store_new_secret(const fs::path& path, ByteView bytes,
                                     const std::function<void(const IoError&)>& on_not_atomic) {
    auto stored = store(path, bytes, kOwnerOnly, &PendingFile::publish_new);
    if (stored || stored.error().step != Step::Publish) return stored;
    if (stored.error().error.kind() == IoErrorKind::AlreadyExists) return stored;
    if (on_not_atomic) on_not_atomic(stored.error().error);

    auto file = create_new_secret_file(path);
    if (!file) return fail(StoreError{Step::Create, path, file.error()});
    auto written = write_and_flush(*file, path, bytes);
    if (!written) ::unlink(path.c_str());
    return written;
}

std::vector<std::string> remove_stale_temporaries(const fs::path& path, Duration age) {
    const auto is_temporary = [prefix = temporary_prefix(path)](const std::string& name) {
        return name.starts_with(prefix);
    };
    return remove_stale(folder_of(path), age, is_temporary);
}

std::vector<std::string> remove_all_stale_temporaries(const fs::path& folder, Duration age) {
    return remove_stale(folder, age, [](const std::string& name) {
        return name.starts_with('.') && name.find(kTemporary) != std::string::npos;
    });
}

std::expected<PendingFile, IoError> PendingFile::create(const fs::path& target, mode_t mode) {
    fs::path temporary = temporary_name(target);
    const bool is_secret = (mode & kGroupAndOthers) == 0;
    TRY(FileDescriptor file, is_secret ? create_new_secret_file(temporary)
                                       : open_file(temporary, O_WRONLY | O_CREAT | O_EXCL, mode));
    return PendingFile(std::move(file), std::move(temporary), target);
}

PendingFile::PendingFile(FileDescriptor file, fs::path temporary, fs::path target)
    : file_(std::move(file)), temporary_(std::move(temporary)), target_(std::move(target)) {}

PendingFile::PendingFile(PendingFile&& other) noexcept
    : file_(std::move(other.file_)),
      temporary_(std::exchange(other.temporary_, {})),
      target_(std::move(other.target_)) {}

PendingFile::~PendingFile() {
    if (!temporary_.empty()) ::unlink(temporary_.c_str());
}

Outcome<IoError> PendingFile::publish() {
    TRY_DO(replace());
    return flush_folder(folder_of(target_));
}

Outcome<IoError> PendingFile::replace() {
    TRY_DO(outcome(::rename(temporary_.c_str(), target_.c_str())));
    temporary_.clear();
    return {};
}

Outcome<IoError> PendingFile::publish_new() {
    if (::renameat2(AT_FDCWD, temporary_.c_str(), AT_FDCWD, target_.c_str(), RENAME_NOREPLACE) == 0) {
        temporary_.clear();
    } else if (errno == EINVAL) {  // not supported by this file system, which may support hard links
        TRY_DO(outcome(::link(temporary_.c_str(), target_.c_str())));
        ::unlink(temporary_.c_str());
        temporary_.clear();
    } else {
        return fail(IoError::last());
    }
    return flush_folder(folder_of(target_));
}

Outcome<IoError> PendingFile::publish_new_anywhere() {
    auto published = publish_new();
    if (published || published.error().kind() == IoErrorKind::AlreadyExists || temporary_.empty())
        return published;
    TRY(const FileDescriptor place, open_file(target_, O_WRONLY | O_CREAT | O_EXCL, kOwnerOnly));
    published = publish();
    if (!published && !temporary_.empty()) ::unlink(target_.c_str());
    return published;
}

}  // namespace quillomar::base

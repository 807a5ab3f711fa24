#include "host/files/directory_listing.h"

#include <algorithm>

#include "host/files/file_names.h"

namespace quillomar::host {
namespace {

using protocol::FileListDir;
using protocol::FileListDirResult;
using protocol::FileListEntry;

constexpr std::uint32_t kMaxDepth = 8;
constexpr std::uint32_t kMaxFiles = 8192;
constexpr std::uint64_t kMaxBytes = std::uint64_t{1} << 30;

/// Returns the smaller limit of host and controller. The controller's limit applies if it isn't 0.
template <typename Limit>
Limit smaller_limit(Limit requested, Limit max) {
    return requested == 0 ? max : std::min(requested, max);
}

class Listing {
 public:
    explicit Listing(const FileListDir& request)
        : request_(request),
          page_size_(std::min<std::size_t>(request.page_size, FileListDirResult::kMaxEntries)),
          max_depth_(smaller_limit<std::uint32_t>(request.max_depth, kMaxDepth)),
          max_files_(smaller_limit(request.max_files, kMaxFiles)),
          max_bytes_(smaller_limit(request.max_bytes, kMaxBytes)),
          page_{.root = request.root, .path = request.path, .entries = {}},
          encoded_size_(10 + request.root.size() + request.path.size()) {}

    std::expected<FileListDirResult, FileRefusal> flat(Directory folder, const std::string& path) {
        while (!ended_) {
            TRY(const auto name, next_name(folder, "read dir entry"));
            if (!name) break;
            if (seen_ < request_.cursor) {  // listed on an earlier page
                ++seen_;
                continue;
            }
            const auto entry = folder.entry(*name);
            if (!entry) continue;
            ++seen_;
            TRY_DO(add(*entry, path, "list page entry exceeds frame budget"));
        }
        return std::move(page_);
    }

    std::expected<FileListDirResult, FileRefusal> recursive(Directory folder, const std::string& path) {
        TRY_DO(walk(folder, path, 1));
        return std::move(page_);
    }

 private:
    /// Includes files that the host refuses to send, because their error explains the reason.
    std::expected<std::optional<std::string>, FileRefusal> next_name(Directory& folder,
                                                                     std::string_view step) const {
        while (true) {
            auto name = folder.next_name();
            if (!name) return fail(refusal(step, name.error()));
            if (!*name) return std::nullopt;
            const bool hidden = (*name)->starts_with('.') && !request_.include_hidden;
            if (!hidden && sanitize_file_name(**name)) return *std::move(name);
        }
    }

    /// Adds an entry to the page, or ends the page if it is full.
    Outcome<FileRefusal> add(const DirectoryEntry& entry, const std::string& folder,
                             std::string_view too_long) {
        const std::string name =
            validate_file_name(entry.name) ? entry.name : sanitize_file_name(entry.name).value_or("");
        FileListEntry listed{
            .name = name,
            .path = folder + name,
            .kind = static_cast<std::uint8_t>(entry.kind),
            .size = entry.size,
            .modified = static_cast<std::uint64_t>(std::max(entry.modified_s, std::int64_t{0})),
            .read_only = entry.read_only};
        const std::size_t size = 23 + listed.name.size() + listed.path.size();
        const bool fits = encoded_size_ + size <= protocol::FileMessage::kMaxBodyLen;
        if (!fits && page_.entries.empty()) return fail(FileRefusal{std::string(too_long)});
        if (!fits || page_.entries.size() == page_size_) {
            end_page(seen_ - 1);
            return {};
        }
        encoded_size_ += size;
        page_.entries.push_back(std::move(listed));
        return {};
    }
    void end_page(std::uint32_t next_cursor) {
        page_.next_cursor = next_cursor;
        ended_ = true;
    }

    /// Lists each folder before its content.
    Outcome<FileRefusal> walk(Directory& folder, const std::string& path, std::uint32_t depth) {
        while (!ended_) {
            TRY(const auto name, next_name(folder, "read recursive dir entry"));
            if (!name) return {};
            const auto entry = folder.entry(*name);
            if (!entry) continue;
            if (++seen_ > max_files_) return fail(FileRefusal{"recursive file count limit reached", "quota"});
            if (entry->kind == DirectoryEntry::Kind::File) bytes_ += std::min(entry->size, max_bytes_ + 1);
            if (bytes_ > max_bytes_) return fail(FileRefusal{"recursive byte limit reached", "quota"});
            if (seen_ > request_.cursor) {
                TRY_DO(add(*entry, path, "recursive list page entry exceeds frame budget"));
                if (!ended_ && page_.entries.size() == page_size_) end_page(seen_);
            }
            if (ended_ || entry->kind != DirectoryEntry::Kind::Directory || depth == max_depth_) continue;
            if (!validate_file_name(*name)) continue;  // controllers can't request its files
            auto child = folder.open_dir(*name);
            if (!child) continue;  // unreadable or deleted: list the other folders
            TRY_DO(walk(*child, path + *name + "/", depth + 1));
        }
        return {};
    }

    const FileListDir& request_;
    const std::size_t page_size_;
    const std::uint32_t max_depth_;
    const std::uint32_t max_files_;
    const std::uint64_t max_bytes_;

    FileListDirResult page_;
    std::size_t encoded_size_;
    std::uint32_t seen_ = 0;  ///< number of entries, including those of earlier pages
    std::uint64_t bytes_ = 0;
    bool ended_ = false;
};

/// Returns the path that precedes the names of the entries.
std::expected<std::string, FileDispatchError> prefix_of(std::string_view path) {
    TRY(const auto names, sanitize_relative_path(path));
    std::string prefix;
    for (const std::string& name : names) prefix += name + "/";
    return prefix;
}

}  // namespace

std::expected<FileListDirResult, FileRefusal> list_directory(const RootedDir& root,
                                                             const FileListDir& request) {
    if (request.page_size == 0) {
        return fail(refusal("list page limit", file_dispatch_error::PageLimitExceeded{}));
    }
    const std::string_view step = request.recursive ? "open recursive list dir" : "open list dir";
    const auto prefix = prefix_of(request.path);
    if (!prefix) return fail(refusal(step, prefix.error()));
    auto folder = root.open_dir(request.path);
    if (!folder) return fail(refusal(step, folder.error()));
    Listing listing(request);
    return request.recursive ? listing.recursive(*std::move(folder), *prefix)
                             : listing.flat(*std::move(folder), *prefix);
}

}  // namespace quillomar::host

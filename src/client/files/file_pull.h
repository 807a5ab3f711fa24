#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <string>

#include "client/files/file_transfers.h"
#include "crypto/sha256.h"

namespace quillomar::client {

/// One file that the host shall send.
struct FilePullRequest {
    std::string root;
    std::string path;
    std::filesystem::path folder;  ///< where it goes here
    std::string name;
    std::uint64_t expected_size = 0;  ///< when it was listed; it may have grown since
    std::uint64_t transfer_id = 0;    ///< which nothing else in this process has used
};

struct PulledFile {
    std::filesystem::path path;
    crypto::Hash sha256;
    std::uint64_t size;
};

/// Whoever wants the file. The pull's thread calls it.
class FilePullObserver {
 public:
    virtual ~FilePullObserver() = default;
    virtual void on_progress(std::uint64_t bytes, std::uint64_t total) = 0;
    virtual bool is_cancelled() = 0;
};

/// Fetches a file and gives it its name once all of it is there and its digest right. Never replaces a file,
/// and leaves nothing behind when it fails. Waits for the host all the while.
std::expected<PulledFile, transport::ConnectError> pull_file_to_directory_observed(
    FileTransfers& transfers, const FilePullRequest& request, FilePullObserver& observer);

}  // namespace quillomar::client

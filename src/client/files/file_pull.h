#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <string>

#include "client/files/file_transfers.h"
#include "crypto/sha256.h"

namespace quillomar::client {

/// A file that the host is to send.
struct FilePullRequest {
    std::string root;
    std::string path;
    std::filesystem::path folder;  ///< local destination
    std::string name;
    std::uint64_t expected_size = 0;  ///< size when the file was listed; it can have grown since
    std::uint64_t transfer_id = 0;    ///< unique in this process
};

struct PulledFile {
    std::filesystem::path path;
    crypto::Hash sha256;
    std::uint64_t size;
};

/// Follows the progress of a download. Called on the thread that downloads the file.
class FilePullObserver {
 public:
    virtual ~FilePullObserver() = default;
    virtual void on_progress(std::uint64_t bytes, std::uint64_t total) = 0;
    virtual bool is_cancelled() = 0;
};

/// Downloads a file. Blocks until it is complete and has its final name. Never replaces an existing file. If
/// the session ends in the meantime, or if the host sends nothing for 30 seconds, the partial file remains,
/// and the next download of the file continues it. Any other failure removes it.
std::expected<PulledFile, transport::ConnectError> pull_file_to_directory_observed(
    FileTransfers& transfers, const FilePullRequest& request, FilePullObserver& observer);

}  // namespace quillomar::client

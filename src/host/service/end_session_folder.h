#pragma once

#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"

/// Connects the `end-session` subcommand with the daemon, through small files in a folder that only their
/// user can access. Files are created and claimed by renaming them, which is atomic. Errors are messages for
/// the user.
namespace quillomar::host {

/// Creates the folder if it doesn't exist. Returns an error unless it belongs to this process's user and no
/// other user can access it.
Outcome<std::string> ensure_private_dir(const std::filesystem::path& folder);

class EndSessionFolder {
 public:
    /// Returns the folder next to the host's key.
    static std::expected<EndSessionFolder, std::string> for_this_host();
    explicit EndSessionFolder(std::filesystem::path path) : path_(std::move(path)) {}
    const std::filesystem::path& path() const { return path_; }

    /// The daemon's answer: a status word and an explanation.
    struct Answer {
        std::string status;
        std::string detail;
        bool operator==(const Answer&) const = default;
    };

    // For the subcommand:

    /// Creates a request and returns its id.
    std::expected<std::string, std::string> create_request() const;
    /// Returns std::nullopt until the daemon has answered.
    std::optional<Answer> take_answer(const std::string& request) const;
    /// Withdraws the request. Returns false if a daemon has already claimed it.
    bool withdraw_request(const std::string& request) const;

    // For the daemon:

    /// Removes files from earlier runs. Call at startup.
    void clear_end_session_dir() const;
    /// Claims the new requests and returns their ids. Doesn't create the folder.
    std::vector<std::string> poll_end_session_requests() const;
    /// Ignores errors. In that case, the subcommand reports that it got no answer.
    void publish_end_session_ack(const std::string& request, const Answer& answer) const;

 private:
    std::filesystem::path path_;
};

}  // namespace quillomar::host

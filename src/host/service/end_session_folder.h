#pragma once

#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"

/// How the `end-session` subcommand and the daemon talk: through small files in a folder that only their own
/// user can enter. Each appears and changes hands by a rename. Errors are texts for the reader.
namespace quillomar::host {

/// Makes sure that this is a folder of this process's user, which nobody else may enter; creates it if need
/// be.
Outcome<std::string> ensure_private_dir(const std::filesystem::path& folder);

class EndSessionFolder {
 public:
    /// Lies next to the host's key.
    static std::expected<EndSessionFolder, std::string> of_this_host();
    explicit EndSessionFolder(std::filesystem::path path) : path_(std::move(path)) {}
    const std::filesystem::path& path() const { return path_; }

    /// What became of a request: the first word, and the rest.
    struct Answer {
        std::string status;
        std::string detail;
        bool operator==(const Answer&) const = default;
    };

    // The subcommand's side.

    /// Gives the request's id.
    std::expected<std::string, std::string> ask() const;
    /// Nothing while there is none.
    std::optional<Answer> take_answer(const std::string& request) const;
    /// False when a daemon has taken the request already.
    bool take_back(const std::string& request) const;

    // The daemon's side.

    /// For its start: removes what others have left.
    void clear_end_session_dir() const;
    /// The ids of the requests that have come. Never creates the folder.
    std::vector<std::string> poll_end_session_requests() const;
    /// A failure is silent: the subcommand then says that it got no answer.
    void publish_end_session_ack(const std::string& request, const Answer& answer) const;

 private:
    std::filesystem::path path_;
};

}  // namespace quillomar::host

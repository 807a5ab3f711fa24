#pragma once

#include "base/json_record.h"

/// Checks the account service's information about the latest release.
namespace quillomar::client {

struct UpdateInfo {
    std::string latest;
    std::string min_supported;
    std::string download_url;
    std::string sha256;
    std::string release_notes_url;
    bool force_update = false;
    std::optional<std::string> min_supported_host;
    bool min_supported_host_enforce = false;
    JSON_RECORD(UpdateInfo, latest, min_supported, download_url, sha256, release_notes_url,
                or_default(force_update), min_supported_host, or_default(min_supported_host_enforce))
};

std::string update_manifest_path(std::string_view platform_key);

/// Parses a version of up to six numbers. Ignores everything after a "+".
std::optional<std::vector<std::uint32_t>> parse_dotted_version(std::string_view text);
/// Returns false if one of the versions is invalid.
bool version_is_older(std::string_view version, std::string_view other);

/// Returns the link if it is the official download of exactly this release for this platform.
std::optional<std::string> download_url_for_release(const std::string& link, std::string_view latest,
                                                    std::string_view platform_key);
/// Returns the link if it is the official download page.
std::optional<std::string> trusted_release_notes_url(const std::string& link);

struct UpdateVerdict {
    enum class Kind { Rejected, UpToDate, UpdateAvailable, BelowMinimum };
    Kind kind;
    std::string_view reason = {};  ///< why the manifest was rejected
    bool operator==(const UpdateVerdict&) const = default;
};
UpdateVerdict classify_update_on(std::string_view running, const UpdateInfo& info,
                                 std::string_view platform_key);

}  // namespace quillomar::client

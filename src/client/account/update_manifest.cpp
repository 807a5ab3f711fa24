/*
 * Decides what a release announced by the account service means for the running client. The links
 * are checked first, by taking a download link apart and comparing its version and platform with
 * the announced ones, and then the versions are compared as lists of numbers. Versions in links
 * must have one exact spelling, while versions to compare may be shorter, padded with spaces or
 * carry a build suffix. Nothing is stored between calls, and failures are returned as std::nullopt
 * or as a verdict with a reason.
 */
#include "client/account/update_manifest.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/strings.h"
#include "platform/deployment.h"

namespace quillomar::client {
namespace {

constexpr std::size_t kMaxVersionLength = 64;
// Also the length to which versions are padded before they are compared, so no parsed version may
// be longer.
constexpr std::size_t kMaxComponents = 6;
// Small enough for the 32-bit numbers in which components are stored.
constexpr std::uint64_t kMaxComponentValue = 100'000;
constexpr std::size_t kMaxLinkLength = 2048;

// The name is the part of a download link after the version and its dash, such as
// "windows-x64.zip" for "win".
struct ReleaseArtefact {
    std::string_view platform_key;
    std::string_view name;
};
constexpr ReleaseArtefact kReleaseArtefacts[] = {
    {"macos", "macos-arm64.dmg"},
    {"win", "windows-x64.zip"},
    {"android", "android-arm64.apk"},
};

// Keeps empty components, so "1..2" gives "1", "" and "2", and an empty text gives one empty
// component. The parts point into the given text and must not outlive it.
std::vector<std::string_view> components_of(std::string_view version) {
    std::vector<std::string_view> components;
    for (std::size_t dot; (dot = version.find('.')) != std::string_view::npos;) {
        components.push_back(version.substr(0, dot));
        version.remove_prefix(dot + 1);
    }
    components.push_back(version);
    return components;
}

// An empty text must not count as a number, or "1." and "1..2" would pass as versions. Signs and
// spaces are refused too.
bool is_digits(std::string_view text) {
    return !text.empty() && text.find_first_not_of("0123456789") == std::string_view::npos;
}

/// Returns true for versions as they appear in download links, such as "4.1.36".
bool is_canonical_release_version(std::string_view version) {
    const auto components = components_of(version);
    // Without leading zeros a version has one spelling only: "4.02.0" is refused, while a single
    // "0" is fine.
    return components.size() == 3 && std::ranges::all_of(components, [](std::string_view component) {
               return is_digits(component) && component.size() <= 6 &&
                      (component == "0" || component.front() != '0');
           });
}

// Both members are views. The version points into the parsed link and is valid only as long as
// that text.
struct ReleaseLink {
    std::string_view version;
    std::string_view platform_key;
};

/// Parses an official download link. Returns std::nullopt for any other link.
std::optional<ReleaseLink> read_release_link(std::string_view link) {
    const std::string prefix = fmt::format("{}/downloads/Quillomar-v", platform::kAccountOrigin);
    if (link.size() > kMaxLinkLength || !link.starts_with(prefix)) return std::nullopt;
    link.remove_prefix(prefix.size());
    // Splits at the first dash, as the names contain dashes too: "4.1.36-macos-arm64.dmg" gives
    // "4.1.36" and "macos-arm64.dmg". Without a dash, the whole rest becomes the version.
    const std::size_t dash = std::min(link.find('-'), link.size());
    const std::string_view version = link.substr(0, dash);
    // Without a dash, dash + 1 would lie past the end and substr would throw. The limit gives an
    // empty name instead, which matches no artefact.
    const std::string_view name = link.substr(std::min(dash + 1, link.size()));
    // The whole rest of the link has to equal a name, so an appended query such as "?x" is
    // refused.
    const auto* artefact = std::ranges::find(kReleaseArtefacts, name, &ReleaseArtefact::name);
    if (artefact == std::end(kReleaseArtefacts) || !is_canonical_release_version(version))
        return std::nullopt;
    return ReleaseLink{version, artefact->platform_key};
}

}  // namespace

// The key is inserted as it is, so it has to be one that needs no escaping, such as "macos".
std::string update_manifest_path(std::string_view platform_key) {
    return fmt::format("/api/v1/version/latest?platform={}&channel=stable", platform_key);
}

std::optional<std::vector<std::uint32_t>> parse_dotted_version(std::string_view text) {
    text = base::trim(text);
    // Cuts off the build suffix and then any space before it: " 4.1.36+build7" becomes "4.1.36".
    // The length limit below applies to what is left.
    text = base::trim(text.substr(0, text.find('+')));
    const auto components = components_of(text);
    if (text.size() > kMaxVersionLength || components.size() > kMaxComponents) return std::nullopt;
    std::vector<std::uint32_t> version;
    for (const std::string_view component : components) {
        // The digits are checked first, so a sign is never passed on. The limit is checked on the
        // 64-bit number, before the conversion could cut it.
        const auto number = is_digits(component) ? base::parse_u64(component) : std::nullopt;
        if (!number || *number > kMaxComponentValue) return std::nullopt;
        version.push_back(static_cast<std::uint32_t>(*number));
    }
    return version;
}

bool version_is_older(std::string_view version, std::string_view other) {
    auto one = parse_dotted_version(version), two = parse_dotted_version(other);
    // An invalid version is neither older nor newer. A result of false therefore doesn't prove
    // that the first version is at least as new.
    if (!one || !two) return false;
    // Fills up with zeros, so "1.2" equals "1.2.0". Without this, the shorter list would count as
    // older.
    one->resize(kMaxComponents);
    two->resize(kMaxComponents);
    return *one < *two;
}

std::optional<std::string> download_url_for_release(const std::string& link, std::string_view latest,
                                                    std::string_view platform_key) {
    const auto release = read_release_link(link);
    // The texts are compared, not the numbers. Since the link allows one spelling only, the
    // announced version must use it too.
    const bool matches = release && release->version == latest && release->platform_key == platform_key;
    return matches ? std::optional(link) : std::nullopt;
}

std::optional<std::string> trusted_release_notes_url(const std::string& link) {
    // Compares the whole link, so even a slash at the end makes it a different page.
    const bool is_page = link == fmt::format("{}/download", platform::kAccountOrigin);
    return is_page ? std::optional(link) : std::nullopt;
}

UpdateVerdict classify_update_on(std::string_view running, const UpdateInfo& info,
                                 std::string_view platform_key) {
    using enum UpdateVerdict::Kind;
    if (!download_url_for_release(info.download_url, info.latest, platform_key))
        return {Rejected, "download_url is not this platform's latest release"};
    if (!trusted_release_notes_url(info.release_notes_url))
        return {Rejected, "update link is not an official release link"};
    if (!parse_dotted_version(running)) return {Rejected, "local version unparseable"};
    // Still needed after the link check, which allows six digits: "4.1.100001" passes there but
    // exceeds the limit for a component.
    if (!parse_dotted_version(info.latest)) return {Rejected, "server latest unparseable"};
    // If min_supported can't be parsed, this check and the next are false, and the release is
    // judged as if there were no minimum.
    if (version_is_older(info.latest, info.min_supported)) return {Rejected, "min_supported above latest"};
    // Has to come before the comparison with the latest version, because a client below the
    // minimum is normally older than that too and would just be offered an update.
    if (version_is_older(running, info.min_supported)) return {BelowMinimum};
    return {version_is_older(running, info.latest) ? UpdateAvailable : UpToDate};
}

}  // namespace quillomar::client

/*
 * Checks the verdicts on announced releases, the accepted links and the comparison of versions.
 * The links are built from the configured origin, so the tests hold for whatever address the
 * client is built with. Tables of cases keep each input next to its expected result, and a failure
 * prints the input.
 */
#include "client/account/update_manifest.h"

#include <gtest/gtest.h>

#include "platform/deployment.h"

namespace quillomar::client {
namespace {

const std::string kOrigin(platform::kAccountOrigin);

// Builds the one form of link that is accepted. Tests get wrong links by changing a part of it or
// adding to it.
std::string link_to(const std::string& version, const std::string& artefact = "macos-arm64.dmg") {
    return kOrigin + "/downloads/Quillomar-v" + version + "-" + artefact;
}

TEST(UpdateManifest, IsComparedWithTheRunningVersion) {
    struct Case {
        const char* running;
        const char* latest;
        const char* min_supported;
        // Either the name of the verdict's kind or, for a rejected release, the reason.
        std::string verdict;
    };
    // The running "4.2" is newer than the latest version and still counts as up to date. The
    // minimum "soon" can't be parsed and is ignored, whereas an unreadable running or latest
    // version leads to a rejection.
    const Case cases[] = {
        {"4.1.36", "4.1.36", "4.0.0", "UpToDate"},
        {"4.2", "4.1.36", "", "UpToDate"},
        {" 4.1.36+build7", "4.2.0", "4.0.0", "UpdateAvailable"},
        {"4.1.36", "4.2.0", "4.2.0", "BelowMinimum"},
        {"4.1.36", "4.2.0", "soon", "UpdateAvailable"},
        {"4.1.36", "4.2.0", "4.3.0", "min_supported above latest"},
        {"4.1.36-beta", "4.2.0", "4.0.0", "local version unparseable"},
        {"4.1.36", "4.1.100001", "4.0.0", "server latest unparseable"},
        {"4.1.36", "4.02.0", "4.0.0", "download_url is not this platform's latest release"},
    };
    for (const Case& c : cases) {
        // The link is made from the latest version, so the two always agree. "4.02.0" fails at the
        // link only because of its leading zero.
        const UpdateInfo info{
            c.latest, c.min_supported, link_to(c.latest), "", kOrigin + "/download", false, {}, false};
        const UpdateVerdict verdict = classify_update_on(c.running, info, "macos");
        const std::string actual(verdict.reason.empty() ? base::debug(verdict.kind) : verdict.reason);
        EXPECT_EQ(actual, c.verdict) << c.running << " " << c.latest << " " << c.min_supported;
    }
}

TEST(UpdateManifest, OnlyOfficialDownloadLinksAreAccepted) {
    const auto passes = [](const std::string& link, std::string_view platform_key = "macos") {
        // Comparing the optional with the link covers both demands: it must have a value, and the
        // link must come back unchanged.
        return download_url_for_release(link, "4.2.0", platform_key) == link;
    };
    EXPECT_TRUE(passes(link_to("4.2.0")));
    EXPECT_TRUE(passes(link_to("4.2.0", "windows-x64.zip"), "win"));
    // The link is official, but it belongs to another platform than the default "macos".
    EXPECT_FALSE(passes(link_to("4.2.0", "windows-x64.zip")));
    EXPECT_FALSE(passes(link_to("4.2.0"), "linux"));
    EXPECT_FALSE(passes(link_to("4.2.1")));
    EXPECT_FALSE(passes(link_to("4.2.0") + "?x"));
    // The origin has to be at the start. Finding it later in the link isn't enough.
    EXPECT_FALSE(passes("https://example.com" + link_to("4.2.0")));
    EXPECT_FALSE(passes(kOrigin + "/downloads/Quillomar-v4.2.0"));
    EXPECT_FALSE(trusted_release_notes_url(kOrigin + "/download/"));
}

TEST(UpdateManifest, VersionsAreComparedAsNumbers) {
    // As text, "4.10" would come before "4.9".
    EXPECT_TRUE(version_is_older("4.9", "4.10"));
    // Neither version is older than the other, in this and the next check, which means that they
    // are equal.
    EXPECT_FALSE(version_is_older("1.2", "1.2.0"));
    EXPECT_FALSE(version_is_older("1.2.0", "1.2"));
    for (const char* wrong : {"", "1..2", "1.", "+1", "-1", "1.2.3.4.5.6.7", "1.100001", "1.2-beta"}) {
        EXPECT_FALSE(parse_dotted_version(wrong)) << wrong;
        // Compared with "9", a version such as "1.2-beta" would be older if its readable part were
        // used.
        EXPECT_FALSE(version_is_older(wrong, "9")) << wrong;
    }
}

}  // namespace
}  // namespace quillomar::client

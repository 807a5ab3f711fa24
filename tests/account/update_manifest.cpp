/*
 * Answers a query for the stable macOS channel with a manifest whose links are built from the
 * account origin and the latest version in the given state, and refuses any other platform or
 * channel with a 404.
 */
#include "platform/deployment.h"
#include "service_routes.h"

/// The manifest of the latest release.
namespace quillomar::testing::account {

Result update_manifest(State& state, const Call& call) {
    if (call.query("platform") != "macos" || call.query("channel") != "stable")
        return refusal(404, "not_found");
    const std::string origin(platform::kAccountOrigin);
    return success(
        Texts{{"latest", state.latest},
              {"min_supported", state.min_supported},
              {"download_url", origin + "/downloads/Quillomar-v" + state.latest + "-macos-arm64.dmg"},
              {"sha256", std::string(64, '0')},
              {"release_notes_url", origin + "/download"}});
}

}  // namespace quillomar::testing::account

#pragma once

#include <algorithm>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "pop/admission/trust_reader_settings.h"
#include "pop/federation_settings.h"
#include "pop/reporting_settings.h"

/// How the relay is set up: by its arguments, and by the environment as it is at the start. What concerns
/// security has no default, and whatever is malformed ends the start with its text.
namespace quillomar::pop {

constexpr std::size_t kUsualHostLimit = 4096;

enum class WireMode { Legacy, V4Strict };
std::string_view wire_mode_text(WireMode mode);

/// What the command line says, not judged yet.
struct ServeArguments {
    std::string bind = "0.0.0.0:21234";
    std::string region = "UNSET";
    std::optional<std::string> advertise_relay;
    std::vector<std::string> federation_peers;
    bool allow_non_federation = false;
    bool strict = false;

    /// Skips what it doesn't know.
    static ServeArguments parse(std::span<const std::string> arguments);
};

struct ServeSettings {
    base::SocketAddress bind;
    base::SocketAddress probe_bind;
    std::string region;
    bool strict = false;  ///< the controllers that a host names itself are checked
    WireMode wire_mode = WireMode::Legacy;
    std::vector<FederationPeer> federation_peers;
    std::optional<base::SocketAddress> advertised_relay;
    std::optional<base::SocketAddress> advertised_tcp_relay;  ///< set when the TCP relay is on
    std::optional<base::SocketAddress> tcp_bind;
    bool dataplane_debug = false;
    std::optional<ApiReporting> reporting;
    std::optional<TrustReaderSettings> trust_reader;
    std::size_t host_limit = kUsualHostLimit;

    crypto::Secret32 signing_key;               ///< of echoes and replies
    std::vector<crypto::Secret32> cookie_keys;  ///< of registrations: the current one, and the one before
    std::optional<crypto::Secret32> federation_secret;

    static std::expected<ServeSettings, std::string> read(const ServeArguments& arguments);

    /// How many times the usual number of hosts there may be. What bounds newcomers grows with it: else a
    /// large relay would never be full again after a restart.
    double growth() const {
        return std::max(1.0, static_cast<double>(host_limit) / static_cast<double>(kUsualHostLimit));
    }
};

}  // namespace quillomar::pop

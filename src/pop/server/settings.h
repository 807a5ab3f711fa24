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

/// The relay's configuration, from the command line and the environment. Settings that affect security have
/// no default. A malformed value prevents the start, and is reported.
namespace quillomar::pop {

constexpr std::size_t kUsualHostLimit = 4096;

enum class WireMode { Legacy, V4Strict };
std::string_view wire_mode_text(WireMode mode);

/// The command line's values, before any checks.
struct ServeArguments {
    std::string bind = "0.0.0.0:21234";
    std::string region = "UNSET";
    std::optional<std::string> advertise_relay;
    std::vector<std::string> federation_peers;
    bool allow_non_federation = false;
    bool strict = false;

    /// Ignores unknown arguments.
    static ServeArguments parse(std::span<const std::string> arguments);
};

struct ServeSettings {
    base::SocketAddress bind;
    base::SocketAddress probe_bind;
    std::string region;
    bool strict = false;  ///< check the list of controllers that a host sends itself
    WireMode wire_mode = WireMode::Legacy;
    std::vector<FederationPeer> federation_peers;
    std::optional<base::SocketAddress> advertised_relay;
    std::optional<base::SocketAddress> advertised_tcp_relay;  ///< set if the TCP relay is turned on
    std::optional<base::SocketAddress> tcp_bind;
    bool dataplane_debug = false;
    std::optional<ApiReporting> reporting;
    std::optional<TrustReaderSettings> trust_reader;
    std::size_t host_limit = kUsualHostLimit;

    crypto::Secret32 signing_key;  ///< signs echoes and replies
    /// keys for registration cookies: the current one, and the previous one
    std::vector<crypto::Secret32> cookie_keys;
    std::optional<crypto::Secret32> federation_secret;

    static std::expected<ServeSettings, std::string> read(const ServeArguments& arguments);

    /// Returns the maximum number of hosts relative to the default. The limits for new hosts are multiplied
    /// by it. Otherwise a large relay would take too long to fill up again after a restart.
    double growth() const {
        return std::max(1.0, static_cast<double>(host_limit) / static_cast<double>(kUsualHostLimit));
    }
};

}  // namespace quillomar::pop

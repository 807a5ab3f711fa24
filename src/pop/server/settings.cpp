/*
 * Builds the relay's settings from the command line and the environment and refuses contradictory
 * or malformed input with a text for the operator. ServeArguments::parse() only sorts the
 * arguments and never fails; ServeSettings::read() does the checking and stops at the first error.
 * Its helpers fill one settings object in turn, and some depend on fields set earlier: the
 * federation check needs the region, and the keys need the list of peers.
 */
#include "pop/server/settings.h"

#include <fmt/format.h>

#include <cstdlib>

#include "base/address_class.h"
#include "base/environment.h"
#include "base/result.h"
#include "base/strings.h"
#include "base/utf8.h"

namespace quillomar::pop {
namespace {

using base::SocketAddress;

// These names are used both to read the variables and to name them in errors, so the two can't
// drift apart.
constexpr const char* kEchoSecret = "QUILLOMAR_POP_ECHO_SECRET_HEX";
constexpr const char* kAdvertiseRelay = "QUILLOMAR_POP_ADVERTISE_RELAY";
constexpr const char* kAdvertiseTcpRelay = "QUILLOMAR_POP_ADVERTISE_RELAY_TCP";
constexpr const char* kEnableTcpRelay = "QUILLOMAR_ENABLE_TCP_RELAY";
constexpr const char* kProbeBind = "QUILLOMAR_POP_PROBE_BIND";
constexpr const char* kHostLimit = "QUILLOMAR_POP_HOST_LIMIT";

// The return type is deduced because the same error has to fit functions with different value
// types.
template <typename... Args>
auto refuse(fmt::format_string<Args...> form, Args&&... args) {
    return fail(fmt::format(form, std::forward<Args>(args)...));
}

/// Returns the variable's value, or an error if it isn't valid UTF-8.
std::expected<std::optional<std::string>, std::string> strict_environment(const char* variable) {
    const char* value = std::getenv(variable);
    // Unset and empty stay distinct: an empty variable is returned as an empty string, and the
    // callers decide what it means.
    if (!value) return std::nullopt;
    if (!base::is_utf8(std::string_view(value))) return refuse("{} must be valid unicode", variable);
    return value;
}

std::expected<bool, std::string> read_strict_mode() {
    constexpr const char* kVariable = "QUILLOMAR_POP_STRICT_MODE";
    TRY(const auto value, strict_environment(kVariable));
    // Unset, empty and 0 all mean off. Anything else but 1 is refused, so \"true\" is an error and
    // doesn't silently leave strict mode off.
    if (!value || value->empty() || value == "0") return false;
    if (value != "1") return refuse("{} must be 1 or 0", kVariable);
    return true;
}

std::expected<WireMode, std::string> read_wire_mode() {
    constexpr const char* kVariable = "QUILLOMAR_POP_WIRE_MODE";
    TRY(const auto value, strict_environment(kVariable));
    if (!value) {
        return refuse("{} must be set explicitly to 'legacy' or 'v4-strict' (fail-closed: no default)",
                      kVariable);
    }
    // The comparison is exact: an empty value or \"Legacy\" with a capital letter is refused.
    for (const WireMode mode : {WireMode::Legacy, WireMode::V4Strict}) {
        if (*value == wire_mode_text(mode)) return mode;
    }
    return refuse("{} must be 'legacy' or 'v4-strict' (got '{}')", kVariable, *value);
}

std::expected<std::optional<SocketAddress>, std::string> parse_address(
    std::string_view name, const std::optional<std::string>& text) {
    // A missing address is no error here; callers that need one check for it themselves. Only text
    // that is present but malformed is refused.
    if (!text) return std::nullopt;
    const auto address = SocketAddress::parse(*text);
    if (!address) return refuse("bad {} addr {}: invalid socket address syntax", name, *text);
    return address;
}

std::expected<SocketAddress, std::string> probe_address(const SocketAddress& bind) {
    TRY(const auto set, parse_address(kProbeBind, base::environment(kProbeBind)));
    if (set) return *set;
    // 65535 has no next port; incrementing it would wrap to 0, which means a port chosen by the
    // system.
    if (bind.port == UINT16_MAX) return refuse("cannot derive probe port from {}", bind.port);
    SocketAddress next = bind;
    if (bind.port != 0) ++next.port;  // port 0: the system chooses both ports
    return next;
}

/// Returns true if the region's name can't be confused with a federated region. Only such relays may run
/// without a federation.
bool is_local_region(std::string_view region) {
    // The whole name has to match: \"Test\" is local, \"test-eu\" is not.
    return base::equals_any_ignoring_case(base::trim(region), {"dev", "test", "unset", "local"});
}

Outcome<std::string> read_tcp_relay(ServeSettings& settings) {
    TRY(settings.advertised_tcp_relay,
        parse_address("advertised TCP relay", base::environment(kAdvertiseTcpRelay)));
    TRY(settings.tcp_bind,
        parse_address("TCP relay bind", base::environment("QUILLOMAR_POP_RELAY_TCP_BIND")));
    // Other values, such as 0 or a typo, count as off without an error of their own.
    const bool enabled = base::equals_any_ignoring_case(base::environment(kEnableTcpRelay).value_or(""),
                                                        {"1", "on", "yes", "true"});
    // The switch and the advertised address must be given together; either one alone is refused,
    // here and in the next check.
    if (enabled && !settings.advertised_tcp_relay) {
        return refuse("{}=1 requires {}=ADDR", kEnableTcpRelay, kAdvertiseTcpRelay);
    }
    if (!enabled && settings.advertised_tcp_relay) {
        return refuse("{} is set but {}=1 is required to advertise TCP relay", kAdvertiseTcpRelay,
                      kEnableTcpRelay);
    }
    // Without a bind address the relay listens on the advertised one. If TCP is off, that is empty
    // at this point, so nothing is filled in.
    if (!settings.tcp_bind) settings.tcp_bind = settings.advertised_tcp_relay;
    return {};
}

Outcome<std::string> read_federation(ServeSettings& settings, const ServeArguments& arguments) {
    for (const std::string& text : arguments.federation_peers) {
        // One malformed peer refuses the whole configuration.
        TRY(settings.federation_peers.emplace_back(), parse_federation_peer_arg(text));
    }
    // Needs the region, so read() has to set it before this call.
    if (settings.federation_peers.empty() && !arguments.allow_non_federation &&
        !is_local_region(settings.region)) {
        return refuse(
            "serve region '{}' requires at least one --federation-peer; pass --allow-non-federation only for "
            "local/test POPs",
            settings.region);
    }
    return {};
}

// Must run after the peers and the advertised address are read. Without peers, a private or
// missing address is accepted.
Outcome<std::string> check_federated_relay(const ServeSettings& settings) {
    if (settings.federation_peers.empty()) return {};
    if (!settings.advertised_relay) {
        return refuse("federation requires --advertise-relay ADDR or {}=ADDR", kAdvertiseRelay);
    }
    if (!base::is_public_ip(settings.advertised_relay->ip)) {
        return refuse("federation advertised relay must be publicly routable, got {}",
                      settings.advertised_relay->text());
    }
    return {};
}

Outcome<std::string> read_keys(ServeSettings& settings) {
    // The call is told whether there are peers, so the federation has to be read before the keys.
    TRY(settings.federation_secret, read_federation_secret(!settings.federation_peers.empty()));
    TRY(const auto signing_key, secret_setting(kEchoSecret));
    // Required with and without a federation, because the relay signs its address echoes with it.
    if (!signing_key) {
        return refuse("serve requires {}=<64 hex chars> for POP observed_addr echo signing", kEchoSecret);
    }
    settings.signing_key = *signing_key;
    return {};
}

Outcome<std::string> read_cookie_keys(ServeSettings& settings) {
    for (const char* variable :
         {"QUILLOMAR_POP_RENDEZVOUS_COOKIE_KEY_HEX", "QUILLOMAR_POP_RENDEZVOUS_COOKIE_KEY_PREV_HEX"}) {
        TRY(const auto key, secret_setting(variable));
        // The previous key is looked at only if the current one is set, so the current key is
        // always first in the list. With no key at all the list stays empty, which is no error
        // here.
        if (!key) break;
        settings.cookie_keys.push_back(*key);
    }
    return {};
}

Outcome<std::string> read_host_limit(ServeSettings& settings) {
    const auto text = base::environment(kHostLimit);
    // Keeps the default limit. A limit of 0 is refused below.
    if (!text) return {};
    const auto limit = base::parse_u64(*text);
    if (!limit || *limit == 0) return refuse("{} must be a positive integer", kHostLimit);
    settings.host_limit = *limit;
    return {};
}

}  // namespace

// read_wire_mode() compares its input with these texts, and the heartbeat reports them, so a
// change here alters both.
std::string_view wire_mode_text(WireMode mode) { return mode == WireMode::Legacy ? "legacy" : "v4-strict"; }

// Unknown options are skipped, and of several arguments without dashes the last one becomes the
// bind address.
ServeArguments ServeArguments::parse(std::span<const std::string> arguments) {
    ServeArguments parsed;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        const std::string& argument = arguments[i];
        // Takes the next argument and advances i, so that the loop doesn't read the value as an
        // argument of its own. At the end of the list it returns std::nullopt.
        const auto value = [&]() -> std::optional<std::string> {
            return i + 1 < arguments.size() ? std::optional(arguments[++i]) : std::nullopt;
        };
        if (argument == "--region") {
            if (auto region = value()) parsed.region = *std::move(region);
        } else if (argument == "--advertise-relay") {
            // Without a value this is empty again, and read() falls back to the environment.
            parsed.advertise_relay = value();
        } else if (argument == "--federation-peer") {
            if (auto peer = value()) parsed.federation_peers.push_back(*std::move(peer));
        } else if (argument == "--allow-non-federation") {
            parsed.allow_non_federation = true;
        } else if (argument == "--strict") {
            parsed.strict = true;
        } else if (!argument.starts_with("--")) {
            parsed.bind = argument;
        }
    }
    return parsed;
}

std::expected<ServeSettings, std::string> ServeSettings::read(const ServeArguments& arguments) {
    ServeSettings settings;
    TRY(settings.strict, read_strict_mode());
    // The flag can only turn strict mode on; it can't override a 1 in the environment.
    settings.strict |= arguments.strict;
    TRY(settings.wire_mode, read_wire_mode());

    const auto bind = SocketAddress::parse(arguments.bind);
    if (!bind) return refuse("bad bind addr: {}", "invalid socket address syntax");
    settings.bind = *bind;
    settings.region = arguments.region;
    settings.reporting = read_api_reporting();
    // Derived from the bind address, which therefore has to be set first.
    TRY(settings.probe_bind, probe_address(settings.bind));
    TRY_DO(read_federation(settings, arguments));
    // The command line wins over the environment, even if its address is malformed and leads to an
    // error.
    TRY(settings.advertised_relay,
        parse_address("advertised relay", arguments.advertise_relay ? arguments.advertise_relay
                                                                    : base::environment(kAdvertiseRelay)));
    TRY_DO(read_tcp_relay(settings));
    settings.dataplane_debug = base::environment("QUILLOMAR_POP_DATAPLANE_DEBUG") == "1";
    TRY_DO(read_keys(settings));
    // Needs the wire mode, which is why that is read near the top.
    TRY(settings.trust_reader, read_trust_reader_settings(settings.wire_mode == WireMode::V4Strict));
    TRY_DO(check_federated_relay(settings));
    TRY_DO(read_cookie_keys(settings));
    TRY_DO(read_host_limit(settings));
    return settings;
}

}  // namespace quillomar::pop

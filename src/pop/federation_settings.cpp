#include "pop/federation_settings.h"

#include <fmt/format.h>

#include "base/environment.h"
#include "base/hex.h"
#include "base/result.h"
#include "base/strings.h"

namespace quillomar::pop {

std::expected<FederationPeer, std::string> parse_federation_peer_arg(std::string_view text) {
    const std::size_t equals = text.find('=');
    if (equals == std::string_view::npos) {
        return fail(fmt::format("bad --federation-peer {}; expected REGION=ADDR", text));
    }
    const std::string_view region = text.substr(0, equals);
    if (base::trim(region).empty()) {
        return fail(fmt::format("bad --federation-peer {}; region is empty", text));
    }
    const auto address = base::SocketAddress::parse(text.substr(equals + 1));
    if (!address) {
        return fail(fmt::format("bad --federation-peer addr for {}: invalid socket address syntax", region));
    }
    return FederationPeer{std::string(region), *address};
}

std::expected<std::optional<crypto::Secret32>, std::string> secret_setting(const char* variable) {
    const auto text = base::environment(variable);
    if (!text) return std::nullopt;
    if (text->size() % 2 != 0) return fail(std::string("hex length must be even"));
    const auto bytes = base::from_hex(*text);
    if (!bytes) return fail(std::string("bad hex digit"));
    if (bytes->size() != crypto::Secret32::size()) {
        return fail(fmt::format("{} must decode to {} bytes, got {}", variable, crypto::Secret32::size(),
                                bytes->size()));
    }
    return crypto::Secret32(std::span<const std::uint8_t, 32>(*bytes));
}

std::expected<std::optional<crypto::Secret32>, std::string> read_federation_secret(bool required) {
    constexpr const char* kVariable = "QUILLOMAR_POP_FEDERATION_SECRET_HEX";
    TRY(auto secret, secret_setting(kVariable));
    if (required && !secret) return fail(fmt::format("federation requires {}=<64 hex chars>", kVariable));
    return secret;
}

bool fed_tunnel_enabled() {
    return base::equals_any_ignoring_case(base::environment("QUILLOMAR_FED_TUNNEL").value_or(""),
                                          {"1", "on"});
}

}  // namespace quillomar::pop

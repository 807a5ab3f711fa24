#include "pop/server/address_proofs.h"

#include <fmt/format.h>

#include "base/hex.h"
#include "protocol/relay/relay_frame.h"

namespace quillomar::pop {
namespace {

constexpr Duration kPeriod = 30s;  // a token is valid in its own period and in the next one

}  // namespace

AddressProofs::AddressProofs(const ControlContext& context) : context_(context) {
    crypto::fill_random(key_.mutable_view());
}

void AddressProofs::handle(const RelayedFrame& frame, const base::SocketAddress& source, Instant now) const {
    const std::int64_t period = now.time_since_epoch() / kPeriod;
    if (const auto token = protocol::parse_address_echo(frame.payload())) {
        if (*token == token_for(source, period) || *token == token_for(source, period - 1))
            context_.grants.record(ClientGrants::kAnyHost, source.ip, now);
        return;
    }
    const std::string challenge = protocol::build_address_challenge(token_for(source, period));
    const auto answer =
        protocol::relay_frame(frame.header.connection_id, to_bytes(bytes_of(challenge))).encode();
    if (answer) context_.answer("address challenge", *answer, source);
}

std::string AddressProofs::token_for(const base::SocketAddress& source, std::int64_t period) const {
    const std::string text = fmt::format("{} {}", source.text(), period);
    // HKDF-Extract is HMAC-SHA-256.
    const crypto::Secret32 mac = crypto::default_suite().hkdf_extract(key_.view(), bytes_of(text));
    return base::to_hex(mac.view().first(protocol::kAddressTokenLen / 2));
}

}  // namespace quillomar::pop

#pragma once

#include "pop/server/control_context.h"
#include "protocol/relay/address_challenge.h"

namespace quillomar::pop {

/// Lets controllers prove that they receive data at their address before they request anything. This is very
/// cheap for the relay. Under overload, requests from proven addresses take precedence.
class AddressProofs {
 public:
    explicit AddressProofs(const ControlContext& context);

    /// Returns true if a controller's frame belongs to this exchange. Called for every frame.
    static bool concerns(const RelayedFrame& frame) {
        using protocol::PayloadType;
        return (frame.header.is(PayloadType::HsClientHello) && frame.header.payload_len == 0) ||
               (frame.header.is(PayloadType::StunMsg) && protocol::parse_address_echo(frame.payload()));
    }
    /// Processes a frame for which concerns() has returned true.
    void handle(const RelayedFrame& frame, const base::SocketAddress& source, Instant now) const;

 private:
    std::string token_for(const base::SocketAddress& source, std::int64_t period) const;

    const ControlContext& context_;
    crypto::Secret32 key_;
};

}  // namespace quillomar::pop

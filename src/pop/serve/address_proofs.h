#pragma once

#include "pop/serve/control_context.h"
#include "protocol/relay/address_challenge.h"

namespace quillomar::pop {

/// Lets controllers show that they receive where they say, before they ask for anything. That costs the relay
/// next to nothing, and when strangers ask more than it can answer, those who have done so are heard first.
class AddressProofs {
 public:
    explicit AddressProofs(const ControlContext& context);

    /// Whether a controller's frame is about that. Asked for every frame.
    static bool concerns(const RelayedFrame& frame) {
        using protocol::PayloadType;
        return (frame.header.is(PayloadType::HsClientHello) && frame.header.payload_len == 0) ||
               (frame.header.is(PayloadType::StunMsg) && protocol::parse_address_echo(frame.payload()));
    }
    /// One that concerns() it.
    void handle(const RelayedFrame& frame, const base::SocketAddress& source, Instant now) const;

 private:
    std::string token_for(const base::SocketAddress& source, std::int64_t period) const;

    const ControlContext& context_;
    crypto::Secret32 key_;
};

}  // namespace quillomar::pop

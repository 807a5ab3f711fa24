#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "base/result.h"
#include "base/socket_address.h"
#include "host/admission/client_hello_gate.h"
#include "host/admission/host_admission.h"
#include "host/link/host_socket.h"
#include "protocol/control/control_close.h"
#include "protocol/frame.h"
#include "transport/host_handshake.h"

namespace quillomar::host {

/// Closes a connection that has no keys, or whose keys the peer doesn't have.
protocol::Frame control_close_frame(std::uint64_t connection_id, const protocol::ControlCloseBody& body);

/// The host's last words in the clear. A controller that repeats its ClientAuth has not heard them.
struct HostAuthAnswer {
    base::SocketAddress peer;
    Bytes client_auth;
    std::vector<protocol::Frame> frames;
    Instant said_at;

    /// Says them again where that is due. False when the frame isn't that ClientAuth.
    bool repeat_for(const ReceivedFrame& received, HostSocket& listener);
};

/// Why a ClientAuth isn't taken.
struct ClientAuthRefusal {
    ClientAuthRefusal(std::string why, bool of_sender = false)
        : text(std::move(why)), of_controller(of_sender) {}

    std::string text;
    bool of_controller;  ///< it may not come in, rather than that somebody forged the message
};

/// The connection with a controller before they share keys. Errors are texts for the log.
struct PlainLink {
    /// How long a controller may take from the HostHello to its ClientAuth.
    static constexpr Duration kClientAuthWait = 5s;

    HostSocket& listener;
    base::SocketAddress peer;
    std::uint64_t connection_id;
    Duration client_auth_wait = kClientAuthWait;

    Outcome<std::string> send_host_hello(const transport::HostHandshake& handshake) const;
    using ClientAuthCheck = std::function<Outcome<ClientAuthRefusal>(const protocol::Frame& client_auth)>;
    /// Waits for the controller's ClientAuth, past other frames, and past those that `check` refuses: anyone
    /// can send them, except on a relay stream. A controller that may not come in hears so, where datagrams
    /// carry its words at the third refusal. A ClientHello that comes again is answered again; another one
    /// that passes the gate is given back instead: the controller begins anew.
    std::expected<protocol::Frame, std::string> await_client_auth(const transport::HostHandshake& handshake,
                                                                  ByteView client_hello,
                                                                  ClientHelloGate& gate,
                                                                  const ClientAuthCheck& check) const;
    /// The peer's ClientHello, if it shows its address and a nonce of its own. Otherwise the reason why it
    /// isn't answered; an empty one when the peer got a cookie to come back with.
    std::expected<protocol::ClientHelloV3, std::string_view> pass_gate(ClientHelloGate& gate,
                                                                       const protocol::Frame& hello,
                                                                       Instant now) const;
    /// Sends HostAuth and Finished.
    std::expected<HostAuthAnswer, std::string> send_host_auth(transport::HostHandshake& handshake,
                                                              ByteView client_auth) const;

    Outcome<std::string> send(protocol::PayloadType type, std::uint64_t seq, ByteView message) const;
    /// Tells the controller that it can't have the host.
    void refuse(AdmissionRefusal reason) const;
};

}  // namespace quillomar::host

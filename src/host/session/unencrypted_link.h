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

/// Returns an unencrypted message that closes a connection, for peers that don't have its keys.
protocol::Frame control_close_frame(std::uint64_t connection_id, const protocol::ControlCloseBody& body);

/// The host's answer to a ClientAuth, which is its last unencrypted message. It is kept because a controller
/// that hasn't received it repeats its ClientAuth.
struct HostAuthAnswer {
    base::SocketAddress peer;
    Bytes client_auth;
    std::vector<protocol::Frame> frames;
    Instant sent_at;

    /// Sends the answer again, unless it was sent only just before. Returns false if the frame isn't a copy
    /// of the ClientAuth.
    bool resend_if_repeated(const ReceivedFrame& received, HostSocket& listener);
};

/// The reason why a ClientAuth isn't accepted.
struct ClientAuthRefusal {
    ClientAuthRefusal(std::string reason, bool notify = false)
        : text(std::move(reason)), notify_controller(notify) {}

    std::string text;
    bool notify_controller;  ///< true if the controller isn't permitted, false if the message may be forged
};

/// The connection to a controller until both have encryption keys. Errors are messages for the log.
struct UnencryptedLink {
    /// Maximum time between the HostHello and the controller's ClientAuth.
    static constexpr Duration kClientAuthWait = 5s;

    HostSocket& listener;
    base::SocketAddress peer;
    std::uint64_t connection_id;
    Duration client_auth_wait = kClientAuthWait;

    Outcome<std::string> send_host_hello(const transport::HostHandshake& handshake) const;
    using ClientAuthCheck = std::function<Outcome<ClientAuthRefusal>(const protocol::Frame& client_auth)>;
    /// Blocks until the controller's ClientAuth arrives, and returns it. Answers a repeated ClientHello
    /// again. If the controller starts again with a new ClientHello that passes the gate, returns that
    /// instead.
    ///
    /// Fails if `check` refuses a ClientAuth, and notifies a controller that isn't permitted. Over UDP, where
    /// a ClientAuth can be forged, it skips invalid ones, and fails only at the third one of a controller
    /// that isn't permitted.
    std::expected<protocol::Frame, std::string> await_client_auth(const transport::HostHandshake& handshake,
                                                                  ByteView client_hello,
                                                                  ClientHelloGate& gate,
                                                                  const ClientAuthCheck& check) const;
    /// Returns the peer's ClientHello if it proves the peer's address and contains an unused nonce. Otherwise
    /// returns the reason why it isn't answered. The reason is empty if the peer has been sent a cookie that
    /// it must return.
    std::expected<protocol::ClientHelloV3, std::string_view> pass_gate(ClientHelloGate& gate,
                                                                       const protocol::Frame& hello,
                                                                       Instant now) const;
    /// Sends HostAuth and Finished.
    std::expected<HostAuthAnswer, std::string> send_host_auth(transport::HostHandshake& handshake,
                                                              ByteView client_auth) const;

    Outcome<std::string> send(protocol::PayloadType type, std::uint64_t seq, ByteView message) const;
    /// Notifies the controller that it can't use the host.
    void refuse(AdmissionRefusal reason) const;
};

}  // namespace quillomar::host

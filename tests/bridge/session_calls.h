#pragma once

#include "client_library.h"
#include "fixture.h"

namespace quillomar::e2e {

namespace bridge = client::bridge;
namespace call = bridge::call;
using testing::ClientLibrary;

/// Starts sessions with a host that shares its desktop, using only calls of the client library.
class SessionCalls : public HostTest {
 protected:
    template <typename Call, typename... Arguments>
    static auto ask(Arguments&&... arguments) {
        return ClientLibrary::loaded().ask<Call>(std::forward<Arguments>(arguments)...).value();
    }

    /// Connects with the key of this number. The host trusts keys 1 and 2.
    bridge::ConnectResult connect(std::uint8_t number,
                                  const std::optional<std::string>& password = {}) const {
        const crypto::Secret32 secret(std::span<const std::uint8_t, 32>(Bytes(32, number)));
        bridge::ConnectParams params;
        params.host_id = host_id;
        params.identity = {.secret_key = crypto::SecretBuffer(32, number),
                           .public_key = to_bytes(crypto::default_suite().ed25519_public_from_secret(secret)),
                           .device_id = "",
                           .key_path = ""};
        params.direct_addr = address;
        params.password = password;
        params.preferred_width = view_width;
        params.preferred_height = view_height;
        return ask<call::connect_v2>(params, ask<call::trust_controller_key_session>());
    }

    /// Size of the controller's view.
    std::optional<std::int32_t> view_width, view_height;

    /// Polls like the app's window until `condition` returns true for an answer.
    template <typename Condition>
    static ::testing::AssertionResult poll_until(std::int64_t session, Condition&& condition) {
        return testing::eventually("an update of the session", [&] {
            return condition(ask<call::session_receive_video_frame>(session));
        });
    }
};

}  // namespace quillomar::e2e

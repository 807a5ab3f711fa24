#pragma once

#include "app/core/common/library.h"
#include "app/core/testing/result.h"
#include "client/bridge/calls.h"
#include "crypto/suite.h"

/// The controller that all tests in this folder use.
namespace quillomar::app::testing {

/// Returns the key that hosts have to trust.
inline Bytes controllers_public_key() {
    const crypto::Secret32 secret(std::span<const std::uint8_t, 32>(Bytes(32, 1)));
    return to_bytes(crypto::default_suite().ed25519_public_from_secret(secret));
}

/// Starts a session with the host at this address. Returns its id in the client library.
inline std::int64_t connect(Library& library, const std::string& host_id, const std::string& address) {
    bridge::ConnectParams params;
    params.host_id = host_id;
    params.identity = {.secret_key = crypto::SecretBuffer(32, 1),
                       .public_key = controllers_public_key(),
                       .device_id = "",
                       .key_path = ""};
    params.direct_addr = address;
    const auto keys = library.ask<call::trust_controller_key_session>();
    const auto answer = result(library.ask<call::connect_v2>(params, keys.value()));
    if (!answer.session) qFatal("%s", answer.error->message.c_str());
    return answer.session->id;
}

}  // namespace quillomar::app::testing

#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "base/debug_form.h"
#include "base/io_error.h"
#include "transport/channel_cipher.h"
#include "transport/connection_signer.h"

namespace quillomar::transport {

/// The reasons why a controller couldn't connect, or lost its session.
namespace connect_error {

struct Io {
    base::IoError error;
    DEBUG_PAYLOAD(Io, error)
};
struct PopSelector {
    std::string error;  ///< in its debug form
    DEBUG_PAYLOAD(PopSelector, error)
};
struct Rendezvous {
    std::string text;
    DEBUG_PAYLOAD(Rendezvous, text)
};
struct Protocol {
    std::string_view text;
    DEBUG_PAYLOAD(Protocol, text)
};
struct HostKeyExposureUpgradeRequired {
    DEBUG_NAME(HostKeyExposureUpgradeRequired)
};
struct Session {
    SessionError error;
    DEBUG_PAYLOAD(Session, error)
};
struct Crypto {
    std::string text;
    DEBUG_PAYLOAD(Crypto, text)
};
struct Video {
    std::string text;
    DEBUG_PAYLOAD(Video, text)
};
struct ProtocolDetail {
    std::string text;
    DEBUG_PAYLOAD(ProtocolDetail, text)
};
struct HostAuthorizationDenied {
    DEBUG_NAME(HostAuthorizationDenied)
};
struct CustodySignFailed {
    std::string_view context;  ///< name of the message that couldn't be signed
    ControllerKeyCustodyError error;
    DEBUG_FIELDS(CustodySignFailed, context, error)
};
struct HostBelowVersionFloor {
    std::optional<std::string> observed;
    std::string_view report_status;  ///< "reported", "malformed" or "unreported"
    std::string required;
    DEBUG_FIELDS(HostBelowVersionFloor, observed, report_status, required)
};

}  // namespace connect_error

using ConnectError = std::variant<connect_error::Io, connect_error::PopSelector, connect_error::Rendezvous,
                                  connect_error::Protocol, connect_error::HostKeyExposureUpgradeRequired,
                                  connect_error::Session, connect_error::Crypto, connect_error::Video,
                                  connect_error::ProtocolDetail, connect_error::HostAuthorizationDenied,
                                  connect_error::CustodySignFailed, connect_error::HostBelowVersionFloor>;

/// Returns the message for the user and for diagnostics.
std::string message(const ConnectError& error);

/// Returns true if nothing was received before the timeout.
bool is_timeout(const ConnectError& error);

}  // namespace quillomar::transport

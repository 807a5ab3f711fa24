#pragma once

#include <cstdint>
#include <string>
#include <variant>

#include "base/io_error.h"
#include "platform/capture_error.h"
#include "protocol/error.h"
#include "transport/channel_cipher.h"

namespace quillomar::host {

/// What a frame on its way can fail by, whoever sends it.
namespace transport_client_error {

struct Protocol {
    protocol::ProtocolError error;
    DEBUG_PAYLOAD(Protocol, error)
};
struct Transport {
    std::string text;
    DEBUG_PAYLOAD(Transport, text)
};

}  // namespace transport_client_error

using TransportClientError =
    std::variant<transport_client_error::Protocol, transport_client_error::Transport>;

/// Why the host could not send or receive a frame.
namespace host_transport_error {

struct Io {
    base::IoError error;
    DEBUG_PAYLOAD(Io, error)
};
struct Client {
    TransportClientError error;
    DEBUG_PAYLOAD(Client, error)
};
/// A datagram shorter than a frame's header.
struct PacketTruncated {
    std::size_t actual;
    DEBUG_FIELDS(PacketTruncated, actual)
};
struct SizeOutOfRange {
    std::uint16_t target;
    std::uint16_t floor;
    std::uint16_t ceil;
    DEBUG_FIELDS(SizeOutOfRange, target, floor, ceil)
};

}  // namespace host_transport_error

using HostTransportError =
    std::variant<host_transport_error::Io, host_transport_error::Client,
                 host_transport_error::PacketTruncated, host_transport_error::SizeOutOfRange>;

/// Why the listener or a session's input and output failed.
namespace host_core_error {

struct Transport {
    HostTransportError error;
    DEBUG_PAYLOAD(Transport, error)
};
struct Session {
    transport::SessionError error;
    DEBUG_PAYLOAD(Session, error)
};
struct Capture {
    platform::CaptureError error;
    DEBUG_PAYLOAD(Capture, error)
};
struct Protocol {
    std::string text;
    DEBUG_PAYLOAD(Protocol, text)
};

}  // namespace host_core_error

using HostCoreError = std::variant<host_core_error::Transport, host_core_error::Session,
                                   host_core_error::Capture, host_core_error::Protocol>;

}  // namespace quillomar::host

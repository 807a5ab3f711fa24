#pragma once

#include <variant>

#include "base/io_error.h"
#include "protocol/error.h"

namespace quillomar::host {

/// Errors that occur when the host sends or receives a frame. Logs show them as `Transport(Io(...))`, for
/// example.
namespace host_transport_error {

struct Io {
    base::IoError error;
    DEBUG_PAYLOAD(Io, error)
};
/// A frame that can't be encoded or decoded.
struct Protocol {
    protocol::ProtocolError error;
    DEBUG_PAYLOAD(Protocol, error)
};
struct Client {
    Protocol error;
    DEBUG_PAYLOAD(Client, error)
};
/// A datagram shorter than a frame's header.
struct PacketTruncated {
    std::size_t actual;
    DEBUG_FIELDS(PacketTruncated, actual)
};

struct Transport {
    std::variant<Io, Client, PacketTruncated> error;
    DEBUG_PAYLOAD(Transport, error)
};

}  // namespace host_transport_error

using HostTransportError = host_transport_error::Transport;

}  // namespace quillomar::host

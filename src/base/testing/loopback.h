#pragma once

#include "base/udp_socket.h"

namespace quillomar::testing {

/// Any free port of the loopback interface.
inline const base::SocketAddress kLoopback{base::IpAddress::v4(127, 0, 0, 1)};

inline base::UdpSocket loopback_socket() { return base::UdpSocket::bind(kLoopback).value(); }

}  // namespace quillomar::testing

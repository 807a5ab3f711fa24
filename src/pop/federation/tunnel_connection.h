#pragma once

#include "pop/federation/fed_demux.h"
#include "pop/federation/tls_stream.h"

namespace quillomar::pop {

/// Serves an established tunnel on the calling thread until it ends. A slow stream, controller or host
/// doesn't block the others.
TunnelEnd serve_tunnel(TlsStream tls, TunnelRole role, const FederationTables& tables,
                       const std::stop_token& stop);

}  // namespace quillomar::pop

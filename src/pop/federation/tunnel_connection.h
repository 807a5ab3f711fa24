#pragma once

#include "pop/federation/fed_demux.h"
#include "pop/federation/tls_stream.h"

namespace quillomar::pop {

/// Serves an established tunnel on the calling thread until it ends. It never waits for a single stream,
/// controller or host, only for all of them at once.
TunnelEnd serve_tunnel(TlsStream tls, TunnelRole role, const FederationTables& tables, std::stop_token stop);

}  // namespace quillomar::pop

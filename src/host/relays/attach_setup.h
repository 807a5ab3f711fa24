#pragma once

#include "host/relays/attach_context.h"
#include "host/relays/attach_stream.h"
#include "host/relays/pop_entry.h"

namespace quillomar::host {

/// Connects to a relay over TCP and proves this host's identity. Also sends the host's admission material if
/// the relay doesn't have it. Errors are messages for the log.
std::expected<std::shared_ptr<AttachStream>, std::string> open_attach(const PopEntry& pop,
                                                                      const AttachContext& context,
                                                                      const std::stop_token& stop);

}  // namespace quillomar::host

#pragma once

#include "host/relays/attach_context.h"
#include "host/relays/attach_stream.h"
#include "host/relays/pop_entry.h"

namespace quillomar::host {

/// Connects to a relay and proves who this host is. A relay that lacks the host's admission material gets it
/// on the way. The error is a text for the log.
std::expected<std::shared_ptr<AttachStream>, std::string> open_attach(const PopEntry& pop,
                                                                      const AttachContext& context,
                                                                      const std::stop_token& stop);

}  // namespace quillomar::host

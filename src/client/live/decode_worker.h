#pragma once

#include <memory>

#include "client/live/decode_job.h"
#include "transport/connect_error.h"

namespace quillomar::client {

/// Starts the session's decode worker. It ends when the jobs are closed.
Outcome<transport::ConnectError> spawn_decode_worker(std::shared_ptr<DecodeJobs> jobs,
                                                     std::shared_ptr<DecodedFrameResults> results);

}  // namespace quillomar::client

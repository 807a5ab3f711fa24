#include "pop/request_logs.h"

namespace quillomar::pop {

base::RateLimitedLog granted_log("relay", 1000);
base::RateLimitedLog refused_log("relay", 200);

}  // namespace quillomar::pop

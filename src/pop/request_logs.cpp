#include "pop/request_logs.h"

namespace quillomar::pop {

bool RequestLog::allows_line(const char* kind) {
    return kinds_.change([&](Kinds& kinds) {
        return kinds.try_emplace(kind, "relay", lines_per_second_).first->second.allows_line();
    });
}

RequestLog granted_log(1000);
RequestLog refused_log(20);

}  // namespace quillomar::pop

#include "client/connect/last_good_path.h"

#include "base/make_leaked.h"

namespace quillomar::client {
namespace {

constexpr Duration kLifetime = 600s;

}  // namespace

LastGoodPaths& LastGoodPaths::instance() {
    static auto& paths = base::make_leaked<LastGoodPaths>();
    return paths;
}

void LastGoodPaths::record_last_good(const std::string& host_id, ConnectionPath path, Instant now) {
    if (path != ConnectionPath::RelayTcp) return forget(host_id);
    paths_.change([&](auto& paths) { paths[host_id] = {now}; });
}

bool LastGoodPaths::take_relay_fast_path(const std::string& host_id, Instant now) {
    return paths_.change([&](auto& paths) {
        const auto path = paths.find(host_id);
        if (path == paths.end() || now - path->second.recorded >= kLifetime) return false;
        return !std::exchange(path->second.fast_path_used, true);
    });
}

void LastGoodPaths::forget(const std::string& host_id) {
    paths_.change([&](auto& paths) { paths.erase(host_id); });
}

}  // namespace quillomar::client

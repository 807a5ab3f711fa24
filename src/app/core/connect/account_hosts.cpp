#include "app/core/connect/account_hosts.h"

#include "app/core/account/reply_members.h"

namespace quillomar::app {
namespace {

ApiResult<PortalHostRecord> read_host(const Members& host) {
    TRY(auto host_id, first_of<std::string>(host, {"hostId", "host_id"}));
    TRY(auto display_id, first_of<std::string>(host, {"displayId", "display_id"}));
    TRY(auto device_label, first_of<std::string>(host, {"deviceLabel", "device_label"}));
    return PortalHostRecord{.host_id = std::move(host_id).value_or(""),
                            .display_id = std::move(display_id),
                            .device_label = std::move(device_label)};
}

}  // namespace

ApiResult<std::vector<PortalHostRecord>> read_account_hosts(const ApiResult<std::string>& reply) {
    TRY(const Members members, read_reply<Members>(reply));
    TRY(const auto items, first_of<std::vector<Members>>(members, {"items"}));
    std::vector<PortalHostRecord> hosts;
    for (const Members& item : items.value_or(std::vector<Members>())) {
        TRY(auto host, read_host(item));
        hosts.push_back(std::move(host));
    }
    return hosts;
}

ApiResult<PortalHostRecord> read_account_host(const ApiResult<std::string>& reply) {
    TRY(const Members host, read_reply<Members>(reply));
    return read_host(host);
}

}  // namespace quillomar::app

#include "base/name_lookup.h"

#include <netdb.h>

#include <algorithm>
#include <limits>
#include <memory>

#include "base/native_address.h"
#include "base/result.h"
#include "base/strings.h"

namespace quillomar::base {

std::expected<std::vector<SocketAddress>, IoError> look_up(const std::string& host_and_port) {
    if (const auto address = SocketAddress::parse(host_and_port)) return std::vector{*address};
    const std::size_t colon = host_and_port.rfind(':');
    const auto port = colon == std::string::npos ? std::nullopt : parse_u64(host_and_port.substr(colon + 1));
    if (!port || *port > std::numeric_limits<std::uint16_t>::max()) {
        return fail(IoError::fixed(IoErrorKind::InvalidInput, "invalid socket address"));
    }

    addrinfo hints{};
    hints.ai_socktype = SOCK_DGRAM;  // otherwise each address is returned once per socket type
    addrinfo* first = nullptr;
    const int code = ::getaddrinfo(host_and_port.substr(0, colon).c_str(), nullptr, &hints, &first);
    if (code == EAI_SYSTEM) return fail(IoError::last());
    if (code != 0) {
        return fail(
            IoError::custom(IoErrorKind::Uncategorized,
                            std::string("failed to lookup address information: ") + ::gai_strerror(code)));
    }
    const std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> list(first, &::freeaddrinfo);
    std::vector<SocketAddress> found;
    for (const addrinfo* entry = first; entry; entry = entry->ai_next) {
        auto address = socket_address_of(entry->ai_addr);
        if (!address) continue;
        address->port = static_cast<std::uint16_t>(*port);
        found.push_back(*address);
    }
    return found;
}

std::expected<SocketAddress, IoError> look_up_ipv4(const std::string& host_and_port) {
    TRY(const auto found, look_up(host_and_port));
    const auto first = std::find_if(found.begin(), found.end(),
                                    [](const SocketAddress& address) { return address.ip.is_v4(); });
    if (first != found.end()) return *first;
    return fail(IoError::custom(IoErrorKind::NotFound, "no IPv4 address resolved for " + host_and_port));
}

}  // namespace quillomar::base

#include "host/relays/registration_preparation.h"

#include <fmt/format.h>

#include "base/name_lookup.h"

namespace quillomar::host {
namespace {

/// Looks up only IPv4 addresses, because the directory lists relays with these.
std::expected<base::SocketAddress, std::string> resolve(const std::string& address) {
    const auto found = base::look_up_ipv4(address);
    if (!found) return fail(fmt::format("resolve {} failed: {}", address, found.error().message()));
    return *found;
}

}  // namespace

void RegistrationPreparation::begin(std::vector<PopEntry> pops) {
    auto prepare = [this, pops = std::move(pops)](const std::stop_token& stop) {
        Prepared prepared{{}, fetch_(stop)};
        for (const PopEntry& pop : pops) {
            if (prepared.material) prepared.addresses.emplace(pop.name, resolve(pop.address));
        }
        done_.send(std::move(prepared));
    };
    auto thread = base::Thread::start("quillomar-host-register", std::move(prepare));
    if (!thread) return;  // the next round tries again
    thread_ = *std::move(thread);
    underway_ = true;
}

std::optional<RegistrationPreparation::Prepared> RegistrationPreparation::take() {
    auto prepared = done_.try_recv();
    if (prepared) underway_ = false;
    return prepared;
}

}  // namespace quillomar::host

#pragma once

#include "base/channel.h"
#include "base/thread.h"
#include "host/relays/registrations.h"
#include "host/trust/registration_material.h"

namespace quillomar::host {

/// Prepares a full round of registrations on a separate thread: looks up the relays' addresses and fetches
/// the admission material from the account service. Both can take long.
class RegistrationPreparation {
 public:
    using Material = std::expected<protocol::AdmissionMaterial, AdmissionBlockReason>;
    using FetchMaterial = std::function<Material(const std::stop_token&)>;
    struct Prepared {
        PopAddresses addresses;
        Material material;
    };

    explicit RegistrationPreparation(FetchMaterial fetch) : fetch_(std::move(fetch)) {}

    void begin(std::vector<PopEntry> pops);
    bool underway() const { return underway_; }
    /// Returns the result once it is available.
    std::optional<Prepared> take();

 private:
    const FetchMaterial fetch_;
    base::Channel<Prepared> done_;
    bool underway_ = false;
    base::Thread thread_;
};

}  // namespace quillomar::host

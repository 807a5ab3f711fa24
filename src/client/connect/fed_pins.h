#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/json_value.h"
#include "crypto/suite.h"
#include "transport/connection_signer.h"

/// What a controller remembers of its hosts: whether the last rendezvous went to another region. A relay
/// can't pass such a host off as one of its own later on.
namespace quillomar::client {

struct FedPin {
    bool federated = false;  ///< never changes back
    std::uint64_t last_seen_us = 0;
    DEBUG_FIELDS(FedPin, federated, last_seen_us)
};
/// By host id.
using FedPins = std::map<std::string, FedPin>;

/// Takes over what the other knows, and forgets the longest unseen beyond 10,000; true when it forgot some.
bool merge_fed_pins(FedPins& pins, const FedPins& others);

/// The key that guards the stored pins. Only the controller's own key can derive it, so nobody forges a pin
/// by editing the file. Nothing when the signer refuses.
std::optional<crypto::Secret32> fed_pin_mac_key(const transport::ConnectionSigner& signer);

/// The stored pins, which several controller identities share.
class FedPinFile {
 public:
    static constexpr std::size_t kMaxLen = 1 << 20;

    explicit FedPinFile(const crypto::Secret32& key);
    /// Nothing when it can't be understood. A pin with a wrong MAC is left out.
    static std::optional<FedPinFile> read(std::string_view text, const crypto::Secret32& key);

    const FedPins& own() const { return own_; }
    /// With these in place of the own ones. What has no room is left out, the longest unseen first.
    std::string write(const FedPins& own);

 private:
    const crypto::Secret32 key_;
    const std::string identity_;
    FedPins own_;
    std::map<std::string, base::JsonValue> others_;
};

}  // namespace quillomar::client

#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/json_value.h"
#include "crypto/suite.h"
#include "transport/connection_signer.h"

/// Remembers for each host whether it was ever found in another region. Only used for diagnostics, because
/// hosts can move between relays.
namespace quillomar::client {

struct FedPin {
    bool federated = false;  ///< never changes back
    std::uint64_t last_seen_us = 0;
    DEBUG_FIELDS(FedPin, federated, last_seen_us)
};
/// Pins by host id.
using FedPins = std::map<std::string, FedPin>;

/// Merges `others` into `pins`. Keeps the 10,000 pins that were seen most recently. Returns true if some were
/// removed.
bool merge_fed_pins(FedPins& pins, const FedPins& others);

/// Returns the key that authenticates the stored pins. It is derived from a signature by the controller, so
/// that pins can't be forged by editing the file. Returns std::nullopt if the signer refuses.
std::optional<crypto::Secret32> fed_pin_mac_key(const transport::ConnectionSigner& signer);

/// The file with the pins. Several controller identities share it.
class FedPinFile {
 public:
    static constexpr std::size_t kMaxLen = 1 << 20;

    explicit FedPinFile(const crypto::Secret32& key);
    /// Returns std::nullopt if the file is invalid. Ignores pins with a wrong MAC.
    static std::optional<FedPinFile> read(std::string_view text, const crypto::Secret32& key);

    const FedPins& own() const { return own_; }
    /// Returns the new content of the file, with `own` as this identity's pins. If the file would be too
    /// large, drops the least recently seen pins.
    std::string write(const FedPins& own);

 private:
    const crypto::Secret32 key_;
    const std::string identity_;
    FedPins own_;
    std::map<std::string, base::JsonValue> others_;
};

}  // namespace quillomar::client

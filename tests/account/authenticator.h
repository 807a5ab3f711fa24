#pragma once

#include <string>

#include "crypto/suite.h"

namespace quillomar::testing {

/// Simulates a device's passkey manager with a single passkey. Takes the account service's options, and
/// returns the answers that the service expects.
class Authenticator {
 public:
    Authenticator();
    std::string create(const std::string& options) const;
    std::string get(const std::string& options) const;

 private:
    std::string id_;
    crypto::Secret32 key_;
};

}  // namespace quillomar::testing

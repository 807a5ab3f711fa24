#pragma once

#include <string>

#include "crypto/suite.h"

namespace quillomar::testing {

/// A device's own keeper of one passkey. It takes the options that the account service gives, and answers
/// what the service wants to see.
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

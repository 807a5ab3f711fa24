#pragma once

#include <string>
#include <vector>

#include "base/file_descriptor.h"

namespace quillomar::e2e {

/// A network for the thread that makes it and the programs that it starts, with these addresses and no way
/// out. Needs root.
class OwnNetwork {
 public:
    explicit OwnNetwork(const std::vector<std::string>& addresses);
    /// Takes the thread back to where it was.
    ~OwnNetwork();

 private:
    base::FileDescriptor before_;
};

}  // namespace quillomar::e2e

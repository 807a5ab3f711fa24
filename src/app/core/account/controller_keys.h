#pragma once

#include <cstdint>
#include <string_view>

#include "app/core/common/library.h"

namespace quillomar::app {

/// The unlocked controller keys. They sign for whoever is signed in, and must never outlive the session.
class ControllerKeys {
 public:
    explicit ControllerKeys(Library& library) : library_(library) {}

    /// Wipes them. If that fails twice, nothing is signed any more in this process; and if even that can't be
    /// had, the process ends.
    void forget_unlocked(std::string_view reason);

    /// What the library's calls that sign are given; -1, which signs nothing, once signing is refused.
    std::int64_t session_or_none() const;
    /// So many times they have been wiped. What was begun before may sign nothing any more.
    int wipes() const { return wipes_; }

 private:
    void refuse_signing_or_exit(const std::string& why);

    Library& library_;
    bool signing_refused_ = false;
    int wipes_ = 0;
};

}  // namespace quillomar::app

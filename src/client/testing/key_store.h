#pragma once

#include <dlfcn.h>
#include <gtest/gtest.h>

#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::testing {

/// Sets up a temporary home folder and the app shell's key store for a test.
class HomeWithKeyStore {
 public:
    HomeWithKeyStore() {
        EXPECT_NE(::dlopen(KEY_STORE, RTLD_NOW | RTLD_GLOBAL), nullptr) << ::dlerror();
        environment_.set("HOME", folder_.path());
    }

    const TemporaryFolder& folder() const { return folder_; }
    ScopedEnvironment& environment() { return environment_; }

 private:
    TemporaryFolder folder_;
    ScopedEnvironment environment_;
};

}  // namespace quillomar::testing

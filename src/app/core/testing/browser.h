#pragma once

#include <sys/wait.h>

#include <fstream>
#include <string>
#include <vector>

#include "app/core/testing/result.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::app::testing {

/// Replaces the user's browser during a test.
class Browser {
 public:
    Browser() {
        accept();
        environment_.set("PATH", folder_.path().string());
    }
    /// Waits until the processes that have started it are gone and the app knows that. Otherwise, the leak
    /// checker would report them.
    ~Browser() {
        wait_until([] { return ::waitid(P_ALL, 0, nullptr, WEXITED | WNOHANG | WNOWAIT) != 0; });
        process_pending_events();
    }
    Browser(const Browser&) = delete;
    Browser& operator=(const Browser&) = delete;

    /// Returns the addresses that have been opened so far.
    std::vector<std::string> opened() const {
        std::vector<std::string> all;
        std::ifstream list(list_);
        for (std::string line; std::getline(list, line);) all.push_back(line);
        return all;
    }
    /// Makes the browser accept all addresses, which is the default, or none.
    void accept() { write_starter("echo \"$1\" >> " + list_.string()); }
    void refuse() { write_starter("exit 3"); }
    void uninstall() { std::filesystem::remove(starter_); }

 private:
    void write_starter(const std::string& command) const {
        std::ofstream(starter_) << "#!/bin/sh\n" << command << "\n";
        std::filesystem::permissions(starter_, std::filesystem::perms::owner_all);
    }

    quillomar::testing::TemporaryFolder folder_;
    quillomar::testing::ScopedEnvironment environment_;
    const std::filesystem::path starter_ = folder_ / "xdg-open";
    const std::filesystem::path list_ = folder_ / "opened";
};

}  // namespace quillomar::app::testing

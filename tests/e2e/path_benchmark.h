#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string>

#include "client/session/session.h"
#include "codec/size_fitting.h"

/// The measurements of "tools/bench roads": sessions over simulated slow and bad networks.
namespace quillomar::e2e {

/// A running host with its own display, to which DISPLAY is set.
struct BenchHost {
    std::string address;
    codec::Size display;
    std::filesystem::path shared;  ///< the folder that it shares with its controllers
    /// Starts a session over the given address, which can be that of a proxy.
    std::function<std::unique_ptr<client::Session>(const std::string& address)> connect;
};

/// Prints a table. `only` selects the rows with this text in their names; empty selects all.
using PathBenchmark = void(const BenchHost& host, std::string_view only);

/// Measures typing, scrolling and turning pages on the networks that users have, one row for each network.
/// The host plays its sound on the PULSE_SERVER of this process.
PathBenchmark print_path_benchmark;

/// Measures how long a changed page full of small text stays blurred on very slow networks.
PathBenchmark print_dense_pages;

/// Measures how many files of a folder arrive, and how fast, while the remote desktop scrolls.
PathBenchmark print_folder_downloads;

}  // namespace quillomar::e2e

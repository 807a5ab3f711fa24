#pragma once

#include <filesystem>
#include <vector>

namespace quillomar::e2e {

/// Measures the time from a click on a computer to its desktop. The relays know the computer's address.
/// Includes network paths with different delays, and with obstacles. Alternates between the programs in the
/// build folders.
void print_connect_times(const std::vector<std::filesystem::path>& builds);

}  // namespace quillomar::e2e

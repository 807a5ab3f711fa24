#pragma once

#include <filesystem>
#include <vector>

namespace quillomar::e2e {

/// From the click on a computer to its desktop, when relays know where it is: on roads of several lengths,
/// and where something is in the way. Each build folder's programs are measured, by turns.
void print_clicks(const std::vector<std::filesystem::path>& builds);

}  // namespace quillomar::e2e

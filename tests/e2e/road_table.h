#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string>

#include "client/live/session.h"

namespace quillomar::e2e {

/// Measures what a person sees of a remote desktop on the roads that people have: one row for each of them,
/// or for those with `only` in their names. `connect` begins a session by way of an address. The host listens
/// at `host`, shares the folder `shared`, and plays what goes to the PULSE_SERVER of this moment.
void print_roads(const std::string& host, const std::filesystem::path& shared, std::string_view only,
                 const std::function<std::unique_ptr<client::Session>(const std::string& address)>& connect);

}  // namespace quillomar::e2e

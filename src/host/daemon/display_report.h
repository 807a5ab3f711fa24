#pragma once

#include <span>
#include <string>

#include "platform/display_hardware.h"

namespace quillomar::host {

/// The `display-report` subcommand: the displays as the system knows them, with those marked that only stand
/// in for one.
std::string display_report(std::span<const platform::DisplayHardware> displays);

}  // namespace quillomar::host

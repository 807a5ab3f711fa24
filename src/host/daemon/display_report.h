#pragma once

#include <span>
#include <string>

#include "platform/display_hardware.h"

namespace quillomar::host {

/// Returns the output of the `display-report` subcommand: the displays as the system reports them. Dummy
/// adapters that only simulate a display are marked.
std::string display_report(std::span<const platform::DisplayHardware> displays);

}  // namespace quillomar::host

#pragma once

#include <span>
#include <string>

namespace quillomar::host {

/// The `encoder-report` subcommand: which codecs this computer can encode, and with `--bench` how fast. Gives
/// the exit status of the process.
int run_encoder_report(std::span<const std::string> arguments);

}  // namespace quillomar::host

#pragma once

#include <span>
#include <string>

namespace quillomar::host {

/// Runs the `encoder-report` subcommand: lists the codecs that this computer can encode. With `--bench`, it
/// also measures their speed. Returns the exit status of the process.
int run_encoder_report(std::span<const std::string> arguments);

}  // namespace quillomar::host

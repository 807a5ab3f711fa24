#pragma once

namespace quillomar::app {

/// If `on` is true, the X server reports a held key as repeated presses without releases in between.
/// Otherwise, Qt has to guess which releases are real, and sometimes guesses wrong.
void set_detectable_auto_repeat(bool on);

}  // namespace quillomar::app

#pragma once

namespace quillomar::app {

/// Whether a key that is held is pressed again and again without being released in between. Else Qt has to
/// guess which releases are real, and now and then it guesses wrong.
void set_held_keys_only_press(bool on);

}  // namespace quillomar::app

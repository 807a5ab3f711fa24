#pragma once

#include <cstdint>

/// The local keyboard in terms that every remote computer knows.
namespace quillomar::app {

/// A key's place on the keyboard as USB has it, page and usage: 0x70004 for the one that has an A in the
/// United States. By the number that the Linux kernel gives the key; 0 for one that can't be sent.
int hid_usage(std::uint32_t kernel_code);

/// What is held or locked: 1 Shift, 2 Control, 4 Alt, 8 Super, 16 Caps Lock, 32 Num Lock. An X server tells
/// of the moment before a key is pressed or released, so that key has to be given too.
int remote_modifier_mask(std::uint32_t x11_state, int usage, bool down);

}  // namespace quillomar::app

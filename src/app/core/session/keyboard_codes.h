#pragma once

#include <cstdint>

/// Converts key codes and modifiers of the local keyboard to those of the protocol.
namespace quillomar::app {

/// Converts a key code of the Linux kernel to the USB HID usage page and usage, which identify the key by its
/// position: 0x70004 is the key with an A on US keyboards. Returns 0 for keys that can't be sent.
int hid_usage(std::uint32_t kernel_code);

/// Returns the modifiers that are active: 1 Shift, 2 Control, 4 Alt, 8 Super, 16 Caps Lock, 32 Num Lock.
/// `x11_state` is the state before a key event, and `usage` and `down` describe that event.
int remote_modifier_mask(std::uint32_t x11_state, int usage, bool down);

}  // namespace quillomar::app

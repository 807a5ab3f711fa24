#pragma once

#include <X11/Xlib.h>

#include "picture_file.h"

/// The host's screen as the X server has it.
namespace quillomar::e2e {

Picture screenshot(Display* display);
/// The same, with the pointer in its place.
Picture screenshot_with_pointer(Display* display);

/// Draws into the window's upper left corner.
void show(Display* display, Window window, const Picture& picture);

/// How far two pictures are apart, as a person would see it: the largest difference between the mean colours
/// of any two blocks of 4x4 pixels that should be the same; 255 for black instead of white.
double worst_difference(const Picture& one, const Picture& other);

}  // namespace quillomar::e2e

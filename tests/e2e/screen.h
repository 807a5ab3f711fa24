#pragma once

#include <X11/Xlib.h>

#include "picture_file.h"

/// Takes screenshots of the host's X server.
namespace quillomar::e2e {

Picture screenshot(Display* display);
/// Like screenshot(), but includes the pointer.
Picture screenshot_with_pointer(Display* display);

/// Draws the picture into the window's top left corner.
void show(Display* display, Window window, const Picture& picture);

/// Returns how different two pictures look: the largest difference between the average colours of two
/// corresponding blocks of 4x4 pixels. 255 means black instead of white.
double worst_difference(const Picture& one, const Picture& other);

}  // namespace quillomar::e2e

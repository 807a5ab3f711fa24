#include "app/ui/session/key_repeat.h"

#include <QGuiApplication>

#include <X11/XKBlib.h>  // after Qt, whose names its macros spoil

namespace quillomar::app {

void set_held_keys_only_press(bool on) {
    const auto* const x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    if (x11 && x11->display()) XkbSetDetectableAutoRepeat(x11->display(), on, nullptr);
}

}  // namespace quillomar::app

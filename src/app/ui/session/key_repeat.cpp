#include "app/ui/session/key_repeat.h"

#include <QGuiApplication>

#include <X11/XKBlib.h>  // after Qt, because its macros conflict with Qt's names

namespace quillomar::app {

void set_detectable_auto_repeat(bool on) {
    const auto* const x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    if (x11 && x11->display()) XkbSetDetectableAutoRepeat(x11->display(), on, nullptr);
}

}  // namespace quillomar::app

#include "app/core/common/device_os.h"

namespace quillomar::app {

DeviceOs device_os_from_platform(const QString& platform) {
    const auto names = [&](const char* part) {
        return platform.contains(QLatin1String(part), Qt::CaseInsensitive);
    };
    if (names("ipad") || names("ios")) return DeviceOs::IOS;
    if (names("mac")) return DeviceOs::MacOS;
    if (names("win")) return DeviceOs::Windows;
    if (names("linux") || names("ubuntu")) return DeviceOs::Linux;
    if (names("android")) return DeviceOs::Android;
    return DeviceOs::Other;
}

}  // namespace quillomar::app

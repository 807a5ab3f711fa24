#pragma once

#include <QString>

namespace quillomar::app {

/// The system that a device runs. `All` is for filters only.
enum class DeviceOs { All, MacOS, Windows, Linux, Android, IOS, Other };

/// From the text by which a device tells its platform, such as "Ubuntu Linux 22.04".
DeviceOs device_os_from_platform(const QString& platform);

}  // namespace quillomar::app

#pragma once

#include <QString>

namespace quillomar::app {

/// The operating system of a device. `All` is for filters only.
enum class DeviceOs { All, MacOS, Windows, Linux, Android, IOS, Other };

/// Returns the operating system for a description that a device has reported, such as "Ubuntu Linux 22.04".
DeviceOs device_os_from_platform(const QString& platform);

}  // namespace quillomar::app

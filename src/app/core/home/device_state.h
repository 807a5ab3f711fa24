#pragma once

#include <optional>

#include "app/core/common/words.h"
#include "base/rfc3339.h"
#include "client/bridge/account_records.h"

/// What people read about one device of their account.
namespace quillomar::app {

/// Why no session with a device can be started.
enum class DeviceBlockReason { ControllerUnavailable, Unreachable, NoPermission, Offline };

/// The one that has to go first. Without `can_control` this computer controls none.
std::optional<DeviceBlockReason> device_block_reason_of(const client::bridge::DeviceListItem& device,
                                                        bool can_control);
Words device_block_badge(DeviceBlockReason reason);
/// No words for ControllerUnavailable: what is wrong with this computer says it.
Words device_block_explanation(DeviceBlockReason reason);

/// The device's id in groups of three.
QString device_id_text(const client::bridge::DeviceListItem& device);

/// "Online", or how long ago it was.
Words device_presence_text(const client::bridge::DeviceListItem& device, base::UtcTime now);

}  // namespace quillomar::app

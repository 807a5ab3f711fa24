#pragma once

#include <optional>

#include "app/core/common/localized_text.h"
#include "base/rfc3339.h"
#include "client/bridge/account_records.h"

/// Texts about the devices of an account.
namespace quillomar::app {

/// The reason why the user can't connect to a device.
enum class DeviceBlockReason { ControllerUnavailable, Unreachable, NoPermission, Offline };

/// Returns the reason that must be resolved first, or std::nullopt. `can_control` is false if this computer
/// can't control others.
std::optional<DeviceBlockReason> device_block_reason_of(const client::bridge::DeviceListItem& device,
                                                        bool can_control);
LocalizedText device_block_badge(DeviceBlockReason reason);
/// Returns an explanation for the user. Empty for ControllerUnavailable, because the page explains that
/// elsewhere.
LocalizedText device_block_explanation(DeviceBlockReason reason);

/// Returns the device's id in groups of three characters.
QString device_id_text(const client::bridge::DeviceListItem& device);

/// Returns "Online", or when the device was last online.
LocalizedText device_presence_text(const client::bridge::DeviceListItem& device, base::UtcTime now);

}  // namespace quillomar::app

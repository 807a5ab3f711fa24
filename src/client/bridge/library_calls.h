#pragma once

#include "client/bridge/trust_records.h"

/// Information about the library and this computer, and settings for the whole process. The functions named
/// "hardware" report which software decoders are available.
namespace quillomar::client::bridge {

std::string client_product_version();
std::string client_source_commit();

/// Sets the folder in which the user's data is stored.
void set_data_home(const std::string& path);

/// Sets the codec that new connections prefer, as a position in kCodecPreferences. 0 means no preference.
/// Ignores codecs that aren't available.
void set_codec_preference(std::int32_t preference);
std::int32_t codec_preference();

bool hardware_h264_supported();
bool hardware_h265_supported();
std::string hardware_decode_status_line();
std::string hardware_decode_probe_report();
std::string hardware_decode_full_report();

ControllerHardwareStatus controller_hardware_status();

void connection_diagnostics_record_client_context(const std::string& client_version,
                                                  const std::string& platform,
                                                  const std::string& network_type);
std::string connection_diagnostics_snapshot_json();

}  // namespace quillomar::client::bridge

#pragma once

#include "client/bridge/trust_records.h"

/// What the library is, and what it finds on this computer.
namespace quillomar::client::bridge {

std::string client_product_version();
std::string client_source_commit();

/// Where everything is kept from now on that belongs to the user.
void set_data_home(const std::string& path);

/// The codec that new connections ask for: 0 for none in particular. One that can't be had is ignored.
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

#include "client/bridge/library_calls.h"

#include <fmt/format.h>

#include "base/build_info.h"
#include "base/environment.h"
#include "client/account/account_service.h"
#include "client/bridge/session_records.h"
#include "client/keys/key_store_key.h"
#include "client/video/codec_choice.h"
#include "codec/decoder_report.h"
#include "transport/connection_diagnostics.h"

namespace quillomar::client::bridge {

std::string client_product_version() { return std::string(base::kVersion); }
std::string client_source_commit() { return std::string(base::kSourceCommit); }

void set_data_home(const std::string& path) { base::set_data_home(path); }

void set_codec_preference(std::int32_t preference) {
    if (preference < 0 || preference >= std::ssize(kCodecPreferences)) return;
    client::set_codec_preference(kCodecPreferences[preference]);
}
std::int32_t codec_preference() { return preference_number(client::codec_preference()); }

bool hardware_h264_supported() { return codec::h264_decoder_available(); }
bool hardware_h265_supported() { return codec::h265_decoder_available(); }
std::string hardware_decode_status_line() { return codec::hardware_decode_status_line(); }
std::string hardware_decode_probe_report() { return codec::hardware_decode_probe_report(); }
std::string hardware_decode_full_report() {
    return fmt::format("Quillomar hardware decode report\nclient version: {}\n\n{}", base::kVersion,
                       codec::hardware_decode_probe_report());
}

ControllerHardwareStatus controller_hardware_status() {
    auto status = controller_hardware_availability();
    return {status.available, std::move(status.reason), std::move(status.backend), std::move(status.detail)};
}

void connection_diagnostics_record_client_context(const std::string& client_version,
                                                  const std::string& platform,
                                                  const std::string& network_type) {
    transport::record_connection_diagnostic_context(
        {{"client_version", client_version}, {"platform", platform}, {"network_type", network_type}});
}

std::string connection_diagnostics_snapshot_json() {
    return transport::connection_diagnostics_snapshot_json();
}

}  // namespace quillomar::client::bridge

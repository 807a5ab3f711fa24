#pragma once

#include "client/bridge/account_records.h"
#include "client/bridge/file_records.h"
#include "client/bridge/session_records.h"
#include "client/bridge/trust_records.h"
#include "client/video/lent_frame.h"

/// The functions of the client library `quillomar_client_ui` that the user interface calls. This table is the
/// complete interface: it contains the number, arguments and result of each call. They are encoded as
/// described in base/packed_values.h.
///
/// Calls that can fail report this in the `error` field of their result. It contains a code for programs and
/// a message for users.
///
/// In addition, the library exports quillomar_frame_acquire() and quillomar_frame_release().
extern "C" {

/// Returns the library's interface_hash(). If the caller's hash is different, the two versions are
/// incompatible.
std::int32_t quillomar_interface_hash();

/// Starts a call. The result is passed to the poster, together with `port`.
void quillomar_call(std::int32_t function, std::int64_t port, const std::uint8_t* arguments,
                    std::size_t length);
/// Receives the results of calls, on any thread. Must copy `answer`: a byte 0 followed by the result, or a
/// byte 1 followed by an error message if the call itself has failed.
using QuillomarPoster = void(std::int64_t port, const std::uint8_t* answer, std::size_t length);
void quillomar_set_poster(QuillomarPoster* post);

/// Makes a call whose mode is Sync, and returns its result. Pass the result to quillomar_free() afterwards.
std::uint8_t* quillomar_call_sync(std::int32_t function, const std::uint8_t* arguments, std::size_t length,
                                  std::size_t* answer_length);
void quillomar_free(std::uint8_t* answer, std::size_t length);

}  // extern "C"

#define QUILLOMAR_CALLS(CALL)                                                                                \
    CALL(1, Free, account_can_connect, AccountBoolResult(AccountSession session, std::string device_id))     \
    CALL(2, Free, account_change_password,                                                                   \
         AccountOperationResult(AccountSession session, std::string current_password,                        \
                                std::string new_password))                                                   \
    CALL(3, Free, account_check_for_update, UpdateCheckResult(AccountSession session))                       \
    CALL(4, Free, account_list_devices, AccountDeviceListResult(AccountSession session))                     \
    CALL(5, Free, account_load_session, AccountSessionResult(std::string path))                              \
    CALL(6, Free, account_login,                                                                             \
         AccountSessionResult(std::string base_url, std::string email, std::string password,                 \
                              std::optional<std::string> totp_code, bool remember_me,                        \
                              std::optional<std::string> spare))                                             \
    CALL(7, Free, account_logout, AccountOperationResult(AccountSession session))                            \
    CALL(8, Free, account_refresh, AccountSessionResult(AccountSession session))                             \
    CALL(9, Free, account_register_controller,                                                               \
         AccountTrustControllerResult(AccountSession session, ClientIdentity identity,                       \
                                      std::optional<std::string> device_label))                              \
    CALL(10, Free, account_register_device,                                                                  \
         AccountDeviceRegisterResult(AccountSession session, std::string palvenor_id, std::string hostname,  \
                                     std::string os, std::optional<std::string> os_version,                  \
                                     std::string client_version))                                            \
    CALL(11, Free, account_register_host,                                                                    \
         AccountTrustHostResult(AccountSession session, ClientIdentity identity,                             \
                                std::optional<std::string> device_label, bool online))                       \
    CALL(                                                                                                    \
        12, Free, account_register_host_with_totp,                                                           \
        AccountTrustHostResult(AccountSession session, ClientIdentity identity,                              \
                               std::optional<std::string> device_label, bool online, std::string totp_code)) \
    CALL(13, Free, account_save_session, AccountOperationResult(AccountSession session, std::string path))   \
    CALL(14, Free, account_start_totp_login,                                                                 \
         AccountTotpChallengeResult(std::string base_url, std::string email, std::string password,           \
                                    bool remember_me))                                                       \
    CALL(15, Free, account_totp_activate,                                                                    \
         AccountSessionResult(std::string base_url, std::string access_token, std::string code,              \
                              std::optional<std::string> spare))                                             \
    CALL(16, Free, account_totp_enroll,                                                                      \
         AccountMfaSetupResult(std::string base_url, std::string access_token))                              \
    CALL(17, Free, account_totp_verify,                                                                      \
         AccountSessionResult(std::string base_url, std::string access_token, std::string code,              \
                              std::optional<std::string> spare))                                             \
    CALL(18, Free, audio_receive_stats_default, AudioReceiveStats())                                         \
    CALL(19, Free, audio_set_app_foreground,                                                                 \
         std::string(bool foreground, std::uint64_t sequence, std::uint64_t epoch))                          \
    CALL(20, Free, client_identity_load, ClientIdentityResult(std::string path))                             \
    CALL(21, Free, client_identity_load_or_create, ClientIdentityResult(std::string path))                   \
    CALL(22, Sync, client_product_version, std::string())                                                    \
    CALL(23, Sync, client_source_commit, std::string())                                                      \
    CALL(24, Sync, codec_preference, std::int32_t())                                                         \
    CALL(25, Free, connect, std::string(std::string host))                                                   \
    CALL(26, Free, connect_v2, ConnectResult(ConnectParams params, std::int64_t controller_key_session))     \
    CALL(27, Free, connection_diagnostics_record_client_context,                                             \
         void(std::string client_version, std::string platform, std::string network_type))                   \
    CALL(28, Free, connection_diagnostics_snapshot_json, std::string())                                      \
    CALL(29, Free, controller_hardware_status, ControllerHardwareStatus())                                   \
    CALL(30, Free, quillomar_get_active_pop, std::optional<std::string>())                                   \
    CALL(31, Free, quillomar_get_pop_probe_status, PopProbeStatus())                                         \
    CALL(32, Free, quillomar_get_pop_rtt_ms, std::optional<std::uint32_t>())                                 \
    CALL(33, Free, quillomar_get_session_crypto, std::optional<std::string>())                               \
    CALL(34, Free, quillomar_probe_active_pop, OperationResult(AccountSession session))                      \
    CALL(35, Free, hardware_decode_full_report, std::string())                                               \
    CALL(36, Free, hardware_decode_probe_report, std::string())                                              \
    CALL(37, Free, hardware_decode_status_line, std::string())                                               \
    CALL(38, Free, hardware_h264_supported, bool())                                                          \
    CALL(39, Free, hardware_h265_supported, bool())                                                          \
    CALL(40, Free, pop_selector_config_dto_default, PopSelectorConfigDto())                                  \
    CALL(41, Free, pop_selector_current_selection, std::optional<SelectedPop>())                             \
    CALL(42, Free, pop_selector_list_pops, std::vector<PopMetadata>())                                       \
    CALL(43, Free, pop_selector_manual_pin, OperationResult(std::string pop_id))                             \
    CALL(44, Ordered, session_apply_video_options,                                                           \
         OperationResult(std::int64_t session_id, VideoOptions options))                                     \
    CALL(45, Free, session_attach_display_texture,                                                           \
         DisplayTextureResult(std::int64_t session_id, std::int64_t texture_id))                             \
    CALL(46, Free, session_cancel_file_transfer,                                                             \
         OperationResult(std::int64_t session_id, std::int64_t transfer_id))                                 \
    CALL(47, Free, session_crypto, std::optional<std::string>(std::int64_t session_id))                      \
    CALL(48, Free, session_detach_display_texture, OperationResult(std::int64_t session_id))                 \
    CALL(49, AfterOrdered, session_disconnect, OperationResult(std::int64_t session_id))                     \
    CALL(50, Free, session_file_list_directory,                                                              \
         FileListUiResult(std::int64_t session_id, std::string root, std::string path, std::int32_t offset,  \
                          std::int32_t limit, bool include_hidden))                                          \
    CALL(51, Free, session_file_open, FileOpenUiResult(std::int64_t session_id))                             \
    CALL(52, Free, session_file_transfer_status, FileTransferStatusResult(std::int64_t transfer_id))         \
    CALL(53, Free, session_pop_info, std::optional<std::string>(std::int64_t session_id))                    \
    CALL(54, Free, session_pop_rtt_ms, std::optional<std::uint32_t>(std::int64_t session_id))                \
    CALL(55, Free, session_receive_video_frame, VideoFrameResult(std::int64_t session_id))                   \
    CALL(56, Ordered, session_send_clipboard_text,                                                           \
         OperationResult(std::int64_t session_id, std::string text))                                         \
    CALL(57, Ordered, session_send_input_event, OperationResult(std::int64_t session_id, InputEvent event))  \
    CALL(58, Ordered, session_set_audio_muted, OperationResult(std::int64_t session_id, bool muted))         \
    CALL(59, Ordered, session_set_display_resolution,                                                        \
         OperationResult(std::int64_t session_id, std::uint32_t display_index, std::uint32_t width,          \
                         std::uint32_t height, bool reset, bool hidpi, std::uint32_t request_id))            \
    CALL(60, Ordered, session_set_visible, OperationResult(std::int64_t session_id, bool visible))           \
    CALL(61, Free, session_start_file_pull,                                                                  \
         FileTransferStartResult(std::int64_t session_id, std::string root, std::string remote_path,         \
                                 std::string destination_dir, std::string destination_basename,              \
                                 std::int64_t expected_size))                                                \
    CALL(62, Free, session_stats, VideoReceiveStats(std::int64_t session_id))                                \
    CALL(63, Sync, session_stats_shape_v2, std::int32_t())                                                   \
    CALL(64, Free, set_audio_muted, void(bool muted))                                                        \
    CALL(65, Sync, set_codec_preference, void(std::int32_t preference))                                      \
    CALL(66, Sync, set_data_home, void(std::string path))                                                    \
    CALL(67, Free, trust_approve_controller_request,                                                         \
         ControllerApprovalResult(AccountSession session, std::string request_id, std::string acl_scope,     \
                                  std::vector<std::string> acl_host_ids, std::string totp_code))             \
    CALL(68, Sync, trust_controller_key_session, std::int64_t())                                             \
    CALL(69, Free, trust_enroll_controller_key,                                                              \
         ControllerEnrollmentResult(AccountSession session, std::optional<std::string> device_label,         \
                                    std::int64_t controller_key_session))                                    \
    CALL(70, Free, trust_export_controller_change_artifact,                                                  \
         ControllerChangeArtifactExportResult(ControllerChangeArtifactRequestDto request,                    \
                                              std::int64_t controller_key_session))                          \
    CALL(71, Sync, trust_forget_unlocked_controller_keys, void())                                            \
    CALL(72, Free, trust_generate_controller_key,                                                            \
         ControllerKeySummaryResult(std::string account_id, std::string device_label))                       \
    CALL(73, Free, trust_import_latch, TrustLatchImportResult(TrustLatchBundle latch))                       \
    CALL(74, Free, trust_local_status, TrustLocalStatusResult())                                             \
    CALL(75, Free, trust_migrate_controller_key_to_session_custody, ControllerKeySummaryResult())            \
    CALL(76, Free, trust_refresh_controller_enrollment_status,                                               \
         ControllerEnrollmentResult(AccountSession session))                                                 \
    CALL(77, Sync, trust_refuse_controller_key_signing, void())                                              \
    CALL(78, Free, trust_regenerate_unusable_controller_key,                                                 \
         ControllerKeyRecoveryResult(std::string account_id, std::string device_label))                      \
    CALL(79, Free, trust_request_host_access,                                                                \
         ControllerEnrollmentResult(AccountSession session, std::optional<std::string> device_label,         \
                                    std::int64_t controller_key_session))                                    \
    CALL(80, Free, trust_shutdown_controller_keys, bool())                                                   \
    CALL(81, Free, trust_sign_device_pop,                                                                    \
         DevicePopSignatureResult(std::string account_id, std::string challenge,                             \
                                  std::int64_t controller_key_session))                                      \
    CALL(82, Free, trust_verify_snapshot, TrustSnapshotVerifyResult(TrustSnapshotBundle bundle))             \
    CALL(83, Free, video_receive_stats_default, VideoReceiveStats())                                         \
    CALL(84, Sync, trust_use_account, std::string(std::string account_id))                                   \
    CALL(85, Sync, trust_leave_shared_device_key, bool())

namespace quillomar::client::bridge {

/// Determines on which thread a call is executed.
enum class CallMode : std::uint8_t {
    Sync,          ///< on the caller's thread, with quillomar_call_sync()
    Ordered,       ///< on another thread, after all earlier Ordered calls
    AfterOrdered,  ///< like Ordered, but later Ordered calls don't wait for it
    Free,          ///< on another thread, concurrently with all other calls
};

template <typename Signature>
struct CallForm;
template <typename Result, typename... Parameters>
struct CallForm<Result(Parameters...)> {
    using Answer = Result;
    using Arguments = std::tuple<Parameters...>;
};

/// One type per call, for example `call::account_refresh::Answer`.
namespace call {

#define QUILLOMAR_CALL(number_, mode_, name_, ...)                   \
    struct name_ : CallForm<__VA_ARGS__> {                           \
        static constexpr std::int32_t kNumber = number_;             \
        static constexpr CallMode kMode = CallMode::mode_;           \
        static constexpr std::string_view kName = #name_;            \
        static constexpr std::string_view kSignature = #__VA_ARGS__; \
    };
QUILLOMAR_CALLS(QUILLOMAR_CALL)
#undef QUILLOMAR_CALL

}  // namespace call

/// Returns a hash of all calls and records. It is identical on both sides only if they were built with the
/// same interface. This is a template so that it is compiled only where it is used.
template <typename = void>
std::int32_t interface_hash() {
    std::string form;
    const auto add = [&]<typename Call>(Call) {
        form.append(Call::kName).append(std::to_string(Call::kNumber));
        base::describe<typename Call::Arguments>(form);
        base::describe<typename Call::Answer>(form);
    };
#define QUILLOMAR_CALL(number, mode, name, ...) add(call::name());
    QUILLOMAR_CALLS(QUILLOMAR_CALL)
#undef QUILLOMAR_CALL
    std::uint32_t hash = 0x811c9dc5;  // 32-bit FNV-1a
    for (const char byte : form) hash = (hash ^ static_cast<std::uint8_t>(byte)) * 0x01000193;
    return static_cast<std::int32_t>(hash);
}

}  // namespace quillomar::client::bridge

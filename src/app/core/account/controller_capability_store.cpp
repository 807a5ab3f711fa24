#include "app/core/account/controller_capability_store.h"

#include "app/core/common/app_logger.h"
#include "app/core/common/coroutine.h"
#include "client/bridge/calls.h"

namespace quillomar::app {
namespace {

constexpr std::string_view kCheckFailed = "check_failed";

constexpr Text kNoTpm{
    u"This PC has no usable TPM security chip, so it cannot be used as a controller. It can still be controlled remotely.",
    u"此电脑没有可用的 TPM 安全芯片，不能作为控制端使用；仍可作为被控端。",
    u"此電腦沒有可用的 TPM 安全晶片，不能作為控制端使用；仍可作為被控端。"};
constexpr Text kNoSecureEnclave{
    u"This Mac has no usable Secure Enclave, so it cannot be used as a controller. It can still be controlled remotely.",
    u"此 Mac 没有可用的安全隔区（Secure Enclave），不能作为控制端使用；仍可作为被控端。",
    u"此 Mac 沒有可用的安全隔區（Secure Enclave），不能作為控制端使用；仍可作為被控端。"};
constexpr Text kNoHardwareKeystore{
    u"This device has no usable hardware key store (StrongBox / TEE), or runs a system older than Android 12, so it cannot be used as a controller.",
    u"此设备没有可用的硬件密钥库（StrongBox / TEE），或系统低于 Android 12，不能作为控制端使用。",
    u"此裝置沒有可用的硬體金鑰庫（StrongBox / TEE），或系統低於 Android 12，不能作為控制端使用。"};
constexpr Text kNoBackend{
    u"Quillomar has no hardware key storage on this system (Linux is not supported as a controller yet), so this computer cannot be used as a controller. It can still be controlled remotely.",
    u"Quillomar 在此系统上没有硬件密钥保管（暂不支持 Linux 作为控制端），此电脑不能作为控制端使用；仍可作为被控端。",
    u"Quillomar 在此系統上沒有硬體金鑰保管（暫不支援 Linux 作為控制端），此電腦不能作為控制端使用；仍可作為被控端。"};
constexpr Text kNotConfirmed{
    u"Could not confirm that this computer's security chip is usable, so the controller function is turned off to be safe. It can still be controlled remotely. Restart the app to check again.",
    u"无法确认此电脑的安全芯片是否可用，为安全起见已停用控制端功能；仍可作为被控端。重启应用后会重新检测。",
    u"無法確認此電腦的安全晶片是否可用，為安全起見已停用控制端功能；仍可作為被控端。重新啟動應用程式後會重新檢測。"};

ControllerHardwareCheck interpret_hardware_status(const bridge::ControllerHardwareStatus& status) {
    if (!status.available) return {false, status.reason, status.detail};
    if (status.reason == "available" && !status.backend.empty()) return {true, "available", status.detail};
    return {false, std::string(kCheckFailed),
            "incoherent answer: reason=" + status.reason + " backend=" + status.backend};
}

}  // namespace

QFuture<ControllerHardwareCheck> ControllerCapabilityStore::controller_hardware_status_cached() {
    if (!asked_) asked_ = query();
    return *asked_;
}

QFuture<ControllerHardwareCheck> ControllerCapabilityStore::query() {
    const auto status = co_await library_.ask<call::controller_hardware_status>();
    ControllerHardwareCheck check{false, std::string(kCheckFailed), ""};
    if (status) {
        check = interpret_hardware_status(*status);
    } else {
        check.detail = status.error().toStdString();
    }
    check_ = check;
    if (check.available) {
        log_info("trust", "controller hardware: available (" + check.detail + ")");
    } else {
        log_warn("trust", "controller hardware: UNAVAILABLE reason=" + check.reason +
                              " detail=" + check.detail + " — controller functions disabled");
    }
    Q_EMIT changed();
    co_return check;
}

Words controller_hardware_reason_text(std::string_view reason) {
    if (reason == "windows_no_tpm") return kNoTpm;
    if (reason == "apple_no_secure_enclave") return kNoSecureEnclave;
    if (reason == "android_no_hardware_keystore") return kNoHardwareKeystore;
    if (reason == "no_hardware_backend") return kNoBackend;
    return kNotConfirmed;
}

}  // namespace quillomar::app

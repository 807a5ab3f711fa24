#include "app/core/account/key_storage_texts.h"

namespace quillomar::app {
namespace {

using shell::KeyGuard;

constexpr KeyStorageTexts kInSoftware{
    .badge = {u"Sealed in software", u"软件加密封存", u"軟體加密封存"},
    .storage = {u"Encrypted file", u"加密文件", u"加密檔案"},
    .protection =
        {u"The controller key is encrypted under a secret file in your home folder, and decrypted in memory only to sign. No security hardware guards it: whoever copies your home folder has the key.",
         u"控制端密钥用你主文件夹中的一个秘密文件加密，只在签名时于内存中解密。没有安全硬件保护它：谁复制了你的主文件夹，谁就有这把密钥。",
         u"控制端金鑰以你家目錄中的一個秘密檔案加密，只在簽章時於記憶體中解密。沒有安全硬體保護它：誰複製了你的家目錄，誰就有這把金鑰。"},
    .after_failure = {
        u"The key is kept in your home folder. Make sure that Quillomar can write there, then try again.",
        u"密钥保存在你的主文件夹中。请确认 Quillomar 可以写入该文件夹，然后重试。",
        u"金鑰保存在你的家目錄中。請確認 Quillomar 可以寫入該目錄，然後重試。"}};

constexpr KeyStorageTexts kInHardware{
    .badge = {u"Hardware-sealed", u"硬件加密封存", u"硬體加密封存"},
    .storage = {u"Security hardware", u"安全硬件", u"安全硬體"},
    .protection =
        {u"The controller key is sealed by this device's security hardware and unsealed in memory only to sign. On a device without usable security hardware, release builds do not create a controller key and never fall back to a software key.",
         u"控制端密钥由本机安全硬件加密封存,使用时在本机内存中解封签名。本机没有可用的安全硬件时,正式版不会生成控制端密钥,也不会改用软件密钥。",
         u"控制端金鑰由本機安全硬體加密封存，使用時在本機記憶體中解封簽章。本機沒有可用的安全硬體時，正式版不會產生控制端金鑰，也不會改用軟體金鑰。"},
    .after_failure = {
        u"Quillomar never falls back to an insecure software key. Turn on this device's security hardware, then try again.",
        u"系统不会回退到不安全的软密钥。请启用设备安全能力后重试。",
        u"系統不會改用不安全的軟體金鑰。請啟用裝置的安全功能後重試。"}};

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
constexpr Text kChipNotConfirmed{
    u"Could not confirm that this computer's security chip is usable, so the controller function is turned off to be safe. It can still be controlled remotely. Restart the app to check again.",
    u"无法确认此电脑的安全芯片是否可用，为安全起见已停用控制端功能；仍可作为被控端。重启应用后会重新检测。",
    u"無法確認此電腦的安全晶片是否可用，為安全起見已停用控制端功能；仍可作為被控端。重新啟動應用程式後會重新檢查。"};
constexpr Text kNoKeyStorage{
    u"This computer cannot store a controller key right now, so it cannot be used as a controller. It can still be controlled remotely. Restart the app to check again.",
    u"此电脑目前无法保存控制端密钥，不能作为控制端使用；仍可作为被控端。重启应用后会重新检测。",
    u"此電腦目前無法保存控制端金鑰，不能作為控制端使用；仍可作為被控端。重新啟動應用程式後會重新檢查。"};

}  // namespace

const KeyStorageTexts& key_storage_texts(KeyGuard guard) {
    return guard == KeyGuard::Hardware ? kInHardware : kInSoftware;
}

LocalizedText controller_hardware_reason_text(std::string_view reason, KeyGuard guard) {
    if (guard != KeyGuard::Hardware) return kNoKeyStorage;
    if (reason == "windows_no_tpm") return kNoTpm;
    if (reason == "apple_no_secure_enclave") return kNoSecureEnclave;
    if (reason == "android_no_hardware_keystore") return kNoHardwareKeystore;
    if (reason == "no_hardware_backend") return kNoBackend;
    return kChipNotConfirmed;
}

}  // namespace quillomar::app

#include "host/desktop/notice_texts.h"

#include <fmt/format.h>

#include <array>

namespace quillomar::host {
namespace {

using namespace notice_event;
using platform::Language;

/// A text in each of the languages, in their order; {} stands for a number.
using Text = std::array<std::string_view, 3>;

std::string say(const Text& text, Language language, std::uint64_t number = 0) {
    return fmt::format(fmt::runtime(text[static_cast<std::size_t>(language)]), number);
}

std::string controller_description_text(std::uint64_t account_devices, bool password_channel,
                                        Language language) {
    constexpr Text kPassword = {
        "控制端：凭访问密码或一次性密码连接",
        "控制端：以存取密碼或一次性密碼連線",
        "Controller: connected with the access password or a one-time password",
    };
    constexpr Text kDevice = {
        "控制端：本账号已授权的设备",
        "控制端：本帳號已授權的裝置",
        "Controller: a device authorised on this account",
    };
    constexpr Text kDevices = {
        "控制端：本账号已授权的 {} 台设备",
        "控制端：本帳號已授權的 {} 台裝置",
        "Controller: {} devices authorised on this account",
    };
    constexpr Text kBoth = {
        "控制端：本账号已授权的设备，以及凭访问密码或一次性密码的连接",
        "控制端：本帳號已授權的裝置，以及以存取密碼或一次性密碼的連線",
        "Controllers: a device authorised on this account, and a connection with the access password or a "
        "one-time password",
    };
    if (account_devices == 0) return say(kPassword, language);
    if (password_channel) return say(kBoth, language);
    return say(account_devices == 1 ? kDevice : kDevices, language, account_devices);
}

NoticeTexts texts(const Started& notice, Language language) {
    constexpr Text kSilent = {"正在被远程控制", "正在被遠端控制", "Being remotely controlled"};
    constexpr Text kWithSound = {
        "正在被远程控制，声音同步传输中",
        "正在被遠端控制，聲音同步傳輸中",
        "Being remotely controlled — sound is being sent",
    };
    return {say(notice.audio ? kWithSound : kSilent, language),
            controller_description_text(notice.account_devices, notice.password_channel, language)};
}

NoticeTexts texts(const Ended& notice, Language language) {
    constexpr Text kTitle = {"远程控制已结束", "遠端控制已結束", "Remote control has ended"};
    constexpr Text kOne = {
        "Quillomar：已没有控制端连接本机",
        "Quillomar：已沒有控制端連線本機",
        "Quillomar: no controller is connected to this computer",
    };
    constexpr Text kSeveral = {
        "Quillomar：期间共 {} 次远程连接，现已全部断开",
        "Quillomar：期間共 {} 次遠端連線，現已全部斷開",
        "Quillomar: {} remote connections in all; none is connected now",
    };
    return {say(kTitle, language),
            say(notice.connections < 2 ? kOne : kSeveral, language, notice.connections)};
}

NoticeTexts texts(const Missed& notice, Language language) {
    constexpr std::string_view kZhHans = "刚才有 {} 次远程连接（已结束）",
                               kZhHant = "剛才有 {} 次遠端連線（已結束）";
    constexpr Text kOne = {kZhHans, kZhHant, "A remote connection just took place (ended)"};
    constexpr Text kSeveral = {kZhHans, kZhHant, "{} remote connections just took place (ended)"};
    return {say(notice.connections < 2 ? kOne : kSeveral, language, notice.connections),
            controller_description_text(notice.account_devices, notice.password_channel, language)};
}

}  // namespace

NoticeTexts notice_texts(const NoticeEvent& notice, Language language) {
    return std::visit([&](const auto& kind) { return texts(kind, language); }, notice);
}

}  // namespace quillomar::host

/*
 * Turns a notice event into the title and body that the user reads, in the chosen language.
 * notice_texts() selects a texts() overload by the type of the event. Those for running and missed
 * sessions share controller_description_text(), which says who was connected. The texts are listed
 * in English, simplified and traditional Chinese, and {} is replaced with the number passed to
 * localize_in().
 */
#include "host/desktop/notice_texts.h"

#include "platform/texts.h"

namespace quillomar::host {
namespace {

using namespace notice_event;
using platform::Language;
using platform::localize_in;
using platform::Text;

std::string controller_description_text(std::uint64_t account_devices, bool password_channel,
                                        Language language) {
    constexpr Text kPassword{"Controller: connected with the access password or a one-time password",
                             "控制端：凭访问密码或一次性密码连接", "控制端：以存取密碼或一次性密碼連線"};
    constexpr Text kDevice{"Controller: a device authorised on this account", "控制端：本账号已授权的设备",
                           "控制端：本帳號已授權的裝置"};
    constexpr Text kDevices{"Controller: {} devices authorised on this account",
                            "控制端：本账号已授权的 {} 台设备", "控制端：本帳號已授權的 {} 台裝置"};
    constexpr Text kBoth{
        "Controllers: a device authorised on this account, and a connection with the access password or a one-time password",
        "控制端：本账号已授权的设备，以及凭访问密码或一次性密码的连接",
        "控制端：本帳號已授權的裝置，以及以存取密碼或一次性密碼的連線"};
    // Without devices only the password text fits, so password_channel isn't looked at. The text
    // for both kinds names no number: 3 devices and a password read the same as 1 device and a
    // password.
    if (account_devices == 0) return localize_in(language, kPassword);
    if (password_channel) return localize_in(language, kBoth);
    // The count is passed in both cases; kDevice has no {} and leaves it unused.
    return localize_in(language, account_devices == 1 ? kDevice : kDevices, account_devices);
}

NoticeTexts texts(const Started& notice, Language language) {
    constexpr Text kSilent{"Being remotely controlled", "正在被远程控制", "正在被遠端控制"};
    constexpr Text kWithSound{"Being remotely controlled — sound is being sent",
                              "正在被远程控制，声音同步传输中", "正在被遠端控制，聲音同步傳輸中"};
    constexpr Text kHowToEnd{"To end it, turn off “Allow remote control” in Quillomar.",
                             "如需结束，请在 Quillomar 中关闭“允许远程控制”。",
                             "如需結束，請在 Quillomar 中關閉「允許遠端控制」。"};
    return {localize_in(language, notice.audio ? kWithSound : kSilent),
            controller_description_text(notice.account_devices, notice.password_channel, language) + "\n" +
                localize_in(language, kHowToEnd)};
}

NoticeTexts texts(const Ended& notice, Language language) {
    constexpr Text kTitle{"Remote control has ended", "远程控制已结束", "遠端控制已結束"};
    constexpr Text kOne{"Quillomar: no controller is connected to this computer",
                        "Quillomar：已没有控制端连接本机", "Quillomar：已沒有控制端連線本機"};
    constexpr Text kSeveral{"Quillomar: {} remote connections in all; none is connected now",
                            "Quillomar：期间共 {} 次远程连接，现已全部断开",
                            "Quillomar：期間共 {} 次遠端連線，現已全部斷開"};
    return {localize_in(language, kTitle),
            localize_in(language, notice.connections < 2 ? kOne : kSeveral, notice.connections)};
}

NoticeTexts texts(const Missed& notice, Language language) {
    // The Chinese texts have a {} even for a single connection, so the number is passed for both
    // variants.
    constexpr Text kOne{"A remote connection just took place (ended)", "刚才有 {} 次远程连接（已结束）",
                        "剛才有 {} 次遠端連線（已結束）"};
    // Chinese has no separate plural here, so its texts are reused.
    constexpr Text kSeveral{"{} remote connections just took place (ended)", kOne.simplified,
                            kOne.traditional};
    return {localize_in(language, notice.connections < 2 ? kOne : kSeveral, notice.connections),
            controller_description_text(notice.account_devices, notice.password_channel, language)};
}

}  // namespace

NoticeTexts notice_texts(const NoticeEvent& notice, Language language) {
    // The overload is resolved at compile time for each alternative of the variant, so an event
    // type without a texts() overload doesn't compile.
    return std::visit([&](const auto& kind) { return texts(kind, language); }, notice);
}

}  // namespace quillomar::host

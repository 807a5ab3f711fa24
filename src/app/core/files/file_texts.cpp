#include "app/core/files/file_texts.h"

#include <QDateTime>
#include <QRegularExpression>
#include <cerrno>

namespace quillomar::app {
namespace {

constexpr Text kFailed{u"Action failed", u"操作失败", u"操作失敗"};
constexpr Text kFileFailed{u"Could not do this with the file", u"文件操作失败", u"檔案操作失敗"};
constexpr Text kPermissionDenied{u"The host did not permit this", u"远端权限不足，已被主机拒绝",
                                 u"遠端權限不足，已被主機拒絕"};
constexpr Text kPathDenied{u"The host does not share this path", u"远端路径不在允许范围内",
                           u"遠端路徑不在允許範圍內"};
constexpr Text kQuota{u"The file is too large, or too many are waiting", u"文件大小或队列额度超限",
                      u"檔案大小或佇列額度超出上限"};
constexpr Text kSessionOver{u"The session has ended. Please connect again", u"会话已失效，请重新连接",
                            u"工作階段已失效，請重新連線"};
constexpr Text kNotWritten{u"Could not write the file on this computer: %1", u"本地文件写入失败: %1",
                           u"無法寫入本機檔案：%1"};

constexpr Text kExists{u"A file with this name already exists", u"本地已有同名文件", u"本機已有同名檔案"};
constexpr Text kDiskFull{u"Not enough free space on this computer", u"本地磁盘空间不足", u"本機磁碟空間不足"};
constexpr Text kBadName{u"This computer can't store a file with this name", u"本地不支持此文件名",
                        u"本機不支援此檔案名稱"};
constexpr Text kInterrupted{u"The connection was interrupted. Download it again", u"连接中断，请重新拉取",
                            u"連線中斷，請重新下載"};
constexpr Text kDamaged{u"The file arrived damaged. Download it again", u"文件已损坏，请重新拉取",
                        u"檔案已損毀，請重新下載"};
constexpr Text kNotSent{u"The remote computer could not send the file", u"远端无法发送此文件",
                        u"遠端無法傳送此檔案"};
constexpr Text kNotListed{u"The remote computer could not read the folder", u"远端无法读取此文件夹",
                          u"遠端無法讀取此資料夾"};

constexpr Text kNoPermission{u"No permission to write to this folder", u"本地文件写入失败: 没有写入权限",
                             u"沒有寫入此資料夾的權限"};
constexpr Text kReadOnly{u"The disk is read-only", u"本地文件写入失败: 磁盘为只读", u"磁碟為唯讀"};
constexpr Text kDeleted{u"The file or its folder was deleted during the download",
                        u"本地文件写入失败: 文件或文件夹已被删除", u"檔案或資料夾在下載期間遭到刪除"};
constexpr Text kNameNotAllowed{u"The disk does not allow this file name",
                               u"本地文件写入失败: 磁盘不支持此文件名", u"磁碟不支援此檔案名稱"};
constexpr Text kDiskFailed{u"The disk reports an error", u"本地文件写入失败: 磁盘错误", u"磁碟發生錯誤"};

/// Prefixes of the client library's messages, and the texts that users see instead. The first match applies.
constexpr std::pair<std::string_view, Text> kMessages[] = {
    {"pull destination already exists", kExists},
    {"destination disk free below file limit", kDiskFull},
    {"unsafe pull destination name", kBadName},
    {"reserved pull destination name", kBadName},
    {"session disconnected", kInterrupted},
    {"file payload timeout", kInterrupted},
    {"file transfer channel closed", kInterrupted},
    {"outbound arbiter stopped", kInterrupted},
    {"file transfer aborted by host: file transfer stalled", kInterrupted},
    {"file transfer aborted by host", kNotSent},
    {"file list rejected by host", kNotListed},
    {"file final digest mismatch", kDamaged},
};

constexpr std::pair<int, Text> kSystemErrors[] = {
    {EEXIST, kExists},         {ENOSPC, kDiskFull},    {EDQUOT, kDiskFull},
    {EACCES, kNoPermission},   {EPERM, kNoPermission}, {EROFS, kReadOnly},
    {ENOENT, kDeleted},        {ENODEV, kDeleted},     {ENAMETOOLONG, kNameNotAllowed},
    {EINVAL, kNameNotAllowed}, {EIO, kDiskFailed},
};

/// Returns the number in "… (os error 28)", or 0.
int system_error_in(const QString& message) {
    static const QRegularExpression kNumber(R"(\(os error (\d+)\)$)");
    return kNumber.match(message).captured(1).toInt();
}

}  // namespace

LocalizedText file_error_text(const std::optional<bridge::ConnectErrorInfo>& error) {
    if (!error) return kFailed;
    if (error->code == "permission_denied") return kPermissionDenied;
    if (error->code == "path_denied") return kPathDenied;
    if (error->code == "quota") return kQuota;
    if (error->code == "invalid_session") return kSessionOver;
    if (error->code == "io") {
        const QString message = QString::fromStdString(error->message);
        for (const auto& [number, text] : kSystemErrors)
            if (system_error_in(message) == number) return text;
        return {kNotWritten, {message}};
    }
    for (const auto& [start, text] : kMessages)
        if (error->message.starts_with(start)) return text;
    return kFileFailed;
}

QString format_file_size(std::int64_t bytes) {
    if (bytes < 1024) return QString("%1 B").arg(std::max<std::int64_t>(bytes, 0));
    constexpr const char* kUnits[] = {"KB", "MB", "GB", "TB"};
    double value = static_cast<double>(bytes) / 1024;
    std::size_t unit = 0;
    for (; value >= 1024 && unit + 1 < std::size(kUnits); ++unit) value /= 1024;
    return QString("%1 %2").arg(value, 0, 'f', value < 100 ? 1 : 0).arg(kUnits[unit]);
}

QString format_file_time(std::int64_t seconds) {
    if (seconds <= 0) return QStringLiteral("-");
    return QDateTime::fromSecsSinceEpoch(seconds).toString("yyyy-MM-dd HH:mm");
}

}  // namespace quillomar::app

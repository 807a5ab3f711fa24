#include "app/core/files/file_texts.h"

#include <QDateTime>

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

constexpr Text kExists{u"A file of this name is there already", u"本地已有同名文件", u"本機已有同名檔案"};
constexpr Text kDiskFull{u"Not enough free space on this computer", u"本地磁盘空间不足", u"本機磁碟空間不足"};
constexpr Text kInterrupted{u"The connection was interrupted. Download it again", u"连接中断，请重新拉取",
                            u"連線中斷，請重新下載"};

/// What the client library says of transfers that end in everyday ways.
constexpr std::pair<std::string_view, Text> kEveryday[] = {
    {"pull destination already exists", kExists},   {"destination disk free below file limit", kDiskFull},
    {"session disconnected", kInterrupted},         {"file payload timeout", kInterrupted},
    {"file transfer channel closed", kInterrupted}, {"outbound arbiter stopped", kInterrupted},
};

}  // namespace

Words file_error_text(const std::optional<bridge::ConnectErrorInfo>& error) {
    if (!error) return kFailed;
    const QString message = QString::fromStdString(error->message);
    if (error->code == "permission_denied") return kPermissionDenied;
    if (error->code == "path_denied") return kPathDenied;
    if (error->code == "quota") return kQuota;
    if (error->code == "invalid_session") return kSessionOver;
    if (error->code == "io") return {kNotWritten, {message}};
    for (const auto& [said, text] : kEveryday)
        if (error->message == said) return text;
    return message.isEmpty() ? Words(kFileFailed) : Words(message);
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
    if (seconds <= 0) return u"-"_qs;
    return QDateTime::fromSecsSinceEpoch(seconds).toString("yyyy-MM-dd HH:mm");
}

}  // namespace quillomar::app

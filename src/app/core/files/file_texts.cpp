#include "app/core/files/file_texts.h"

#include <QDateTime>

namespace quillomar::app {

QString file_error_text(const std::optional<bridge::ConnectErrorInfo>& error) {
    if (!error) return u"操作失败"_qs;
    const QString message = QString::fromStdString(error->message);
    if (error->code == "permission_denied") return u"远端权限不足，已被主机拒绝"_qs;
    if (error->code == "path_denied") return u"远端路径不在允许范围内"_qs;
    if (error->code == "quota") return u"文件大小或队列额度超限"_qs;
    if (error->code == "invalid_session") return u"会话已失效，请重新连接"_qs;
    if (error->code == "io") return u"本地文件写入失败: "_qs + message;
    return message.isEmpty() ? u"文件操作失败"_qs : message;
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

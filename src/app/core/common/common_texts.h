#pragma once

#include "app/core/common/localized_text.h"

/// Labels that several dialogs and pages share.
namespace quillomar::app {

inline constexpr Text kCancel{u"Cancel", u"取消", u"取消"};
inline constexpr Text kClose{u"Close", u"关闭", u"關閉"};
inline constexpr Text kConnect{u"Connect", u"连接", u"連線"};
inline constexpr Text kConnectAgain{u"Connect again", u"重新连接", u"重新連線"};
inline constexpr Text kCopy{u"Copy", u"复制", u"複製"};
inline constexpr Text kDetails{u"Details", u"详情", u"詳情"};
inline constexpr Text kHome{u"Home", u"主页", u"首頁"};
inline constexpr Text kRefresh{u"Refresh", u"刷新", u"重新整理"};
inline constexpr Text kRetry{u"Retry", u"重试", u"重試"};
inline constexpr Text kSettings{u"Settings", u"设置", u"設定"};

}  // namespace quillomar::app

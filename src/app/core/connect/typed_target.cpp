#include "app/core/connect/typed_target.h"

#include "app/core/connect/connect_target.h"

namespace quillomar::app {
namespace {

constexpr Text kNothingTyped{u"Enter an access ID, a name or an address", u"请输入访问 ID、名称或地址",
                             u"請輸入存取 ID、名稱或位址"};
constexpr Text kLeadingZero{u"An 8-digit access ID cannot start with 0", u"8 位访问 ID 不能以 0 开头",
                            u"8 位數存取 ID 不能以 0 開頭"};
constexpr Text kSignInForAccessId{u"Sign in before using an 8-digit access ID",
                                  u"使用 8 位访问 ID 前请先登录", u"使用 8 位數存取 ID 前請先登入"};
constexpr Text kSignInFirst{u"Please sign in first", u"请先登录", u"請先登入"};

}  // namespace

LocalizedText typed_target_problem(const QString& typed, bool signed_in) {
    const QString target = normalize_target(typed);
    if (target.isEmpty()) return kNothingTyped;
    if (target.startsWith(u'0') && access_id_of(u'1' + target.mid(1))) return kLeadingZero;
    if (signed_in) return {};
    return access_id_of(target) ? kSignInForAccessId : kSignInFirst;
}

}  // namespace quillomar::app

#include "app/ui/window/failure_details_dialog.h"

#include "app/core/common/common_texts.h"
#include "app/core/common/system_clipboard.h"
#include "app/ui/controls/dialog.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/controls/selectable_text.h"

namespace quillomar::app {
namespace {

constexpr Text kTechnicalDetails{u"Technical details", u"技术详情", u"技術詳細資訊"};
constexpr Text kCopied{u"Copied", u"已复制", u"已複製"};
constexpr TextStyle kDetailsType{11, 400, true};

}  // namespace

QFuture<QVariant> show_failure_details_dialog(QWidget* window, const QString& details) {
    auto* const copy = new MacButton("details-copy", kCopy);
    QObject::connect(copy, &MacButton::clicked, copy, [copy, details] {
        copy_text(details);
        copy->set_text(kCopied);
    });
    auto* const text =
        new SelectableText("connect-failure-technical", kTechnicalDetails, kDetailsType, details);
    AppDialog dialog{.title = kTechnicalDetails,
                     .content = make_widget(column({text, 12, copy})),
                     .primary = {.label = kClose}};
    return show_app_dialog(window, std::move(dialog));
}

}  // namespace quillomar::app

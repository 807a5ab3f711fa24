#include "app/ui/window/failure_details_dialog.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QTextEdit>
#include <cmath>

#include "app/ui/controls/dialog.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/mac_button.h"

namespace quillomar::app {
namespace {

constexpr Text kTechnicalDetails{u"Technical details", u"技术详情", u"技術詳細資訊"};
constexpr Text kCopy{u"Copy", u"复制", u"複製"};
constexpr Text kCopied{u"Copied", u"已复制", u"已複製"};
constexpr Text kClose{u"Close", u"关闭", u"關閉"};
constexpr Type kDetailsType{11, 400, true};

/// As high as its text; the dialog scrolls.
class DetailsText : public QTextEdit {
 public:
    explicit DetailsText(const QString& details) {
        setObjectName("connect-failure-technical");
        setAccessibleName(Words(kTechnicalDetails).now());
        setReadOnly(true);
        setTabChangesFocus(true);
        setFrameStyle(QFrame::NoFrame);
        setFont(face(kDetailsType));
        setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        setWordWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
        document()->setDocumentMargin(0);
        setPlainText(details);
        QPalette colours = palette();
        colours.setColor(QPalette::Base, Qt::transparent);
        colours.setColor(QPalette::Text, app_palette().label_primary);
        colours.setColor(QPalette::Highlight, app_palette().selection_fill);
        colours.setColor(QPalette::HighlightedText, app_palette().label_primary);
        setPalette(colours);
        QSizePolicy policy(QSizePolicy::Expanding, QSizePolicy::Fixed);
        policy.setHeightForWidth(true);
        setSizePolicy(policy);
    }

    int heightForWidth(int width) const override {
        return static_cast<int>(std::ceil(paragraph_size(toPlainText(), kDetailsType, width).height()));
    }
    QSize sizeHint() const override { return {380, heightForWidth(380)}; }
    QSize minimumSizeHint() const override { return {60, line_height(kDetailsType)}; }
};

}  // namespace

QFuture<QVariant> show_failure_details_dialog(QWidget* window, const QString& details) {
    auto* const copy = new MacButton("details-copy", kCopy);
    QObject::connect(copy, &MacButton::clicked, copy, [copy, details] {
        QGuiApplication::clipboard()->setText(details);
        copy->say(kCopied);
    });
    AppDialog dialog{.title = kTechnicalDetails,
                     .content = box(column({new DetailsText(details), 12, copy})),
                     .primary = {.label = kClose}};
    return show_app_dialog(window, std::move(dialog));
}

}  // namespace quillomar::app

#include "app/ui/home/connect_box.h"

#include "app/core/common/common_texts.h"
#include "app/core/common/coroutine.h"
#include "app/core/connect/typed_target.h"
#include "app/ui/controls/common_widgets.h"
#include "app/ui/controls/layout.h"

namespace quillomar::app {
namespace {

constexpr Text kConnectToDevice{u"Connect to a device", u"连接设备", u"連線到裝置"};
constexpr Text kHint{u"Access ID, name or address", u"访问 ID、名称或地址", u"存取 ID、名稱或位址"};

constexpr int kMaxTargetLength = 128;
constexpr int kWideFrom = 600;

}  // namespace

ConnectBox::ConnectBox(App& app)
    : GroupedSection(kConnectToDevice),
      app_(app),
      address_(new MacTextField("host-address-field", kHint)),
      connect_(new MacButton("connect-button", kConnect, MacButtonVariant::Accent, MacButtonSize::Prominent)),
      line_(row({stretched(address_), connect_})),
      problem_(new Label("connect-problem", {}, kCaption, &AppPalette::danger)),
      problem_row_(make_widget(
          row({new IconView("exclamation-circle", 14, &AppPalette::danger), 6, stretched(problem_)}))) {
    address_->setMaxLength(kMaxTargetLength);
    address_->setFixedHeight(connect_->sizeHint().height());
    line_->setSpacing(8);
    problem_row_->hide();
    set_rows({make_widget(column({line_, 8, problem_row_}, {12, 12, 12, 12}))});
    connect(address_, &MacTextField::returnPressed, this, &ConnectBox::submit);
    connect(connect_, &MacButton::clicked, this, &ConnectBox::submit);
}

QFuture<void> ConnectBox::submit() {
    if (connect_->busy()) co_return;
    const QString typed = address_->text().trimmed();
    const LocalizedText problem = typed_target_problem(typed, app_.account.session().has_value());
    show_problem(problem);
    if (!problem.empty()) co_return;
    connect_->set_busy(true);
    const auto outcome = co_await app_.connector.connect_to_target(typed);
    connect_->set_busy(false);
    if (outcome == ConnectOutcome::Connected) Q_EMIT connected(typed);
}

void ConnectBox::show_problem(const LocalizedText& problem) {
    address_->set_error(problem);
    problem_->set_text(problem);
    problem_row_->setVisible(!problem.empty());
}

void ConnectBox::resizeEvent(QResizeEvent*) {
    const bool wide = width() >= kWideFrom;
    line_->setDirection(wide ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom);
    connect_->setSizePolicy(wide ? QSizePolicy::Fixed : QSizePolicy::Expanding, QSizePolicy::Fixed);
}

}  // namespace quillomar::app

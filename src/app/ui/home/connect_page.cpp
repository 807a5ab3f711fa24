#include "app/ui/home/connect_page.h"

#include "app/core/common/common_texts.h"
#include "app/ui/controls/common_widgets.h"
#include "app/ui/controls/containers.h"
#include "app/ui/controls/icon_button.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/controls/scroll_page.h"
#include "app/ui/controls/window_class.h"
#include "app/ui/home/connect_box.h"
#include "app/ui/home/left_rail.h"
#include "app/ui/home/recent_targets.h"

namespace quillomar::app {
namespace {

constexpr Text kName{u"Quillomar"};
constexpr Text kSignIn{u"Sign in", u"登录", u"登入"};

constexpr int kHeaderHeight = 54;
constexpr int kMaxWidth = 720;

}  // namespace

ConnectPage::ConnectPage(App& app, QWidget* this_computer, QWidget* status_bar)
    : rail_(new LeftRail(app, LeftRailDest::Connect)) {
    auto* const sign_in =
        new MacButton("account-pill", kSignIn, MacButtonVariant::Plain, MacButtonSize::Small);
    auto* const settings = new IconButton("connect-settings", "sliders", kSettings);
    settings_button_ = make_widget(row({8, settings}));
    auto* const header = make_widget(
        row({new AppLogo(20), 10, new Label(kName, kHeading), kStretch, sign_in, settings_button_},
            {18, 0, 18, 0}));
    header->setFixedHeight(kHeaderHeight);

    auto* const typed = new ConnectBox(app);
    auto* const recent = new RecentTargets;
    auto* const body = new ScrollPage(column({this_computer, 12, typed, 16, recent, kStretch}), kMaxWidth);
    setLayout(row({rail_, stretched(column({header, new Divider, stretched(body), status_bar}))}));

    connect(typed, &ConnectBox::connected, recent, &RecentTargets::add_recent_target);
    connect(sign_in, &MacButton::clicked, this, [&app] { app.navigator.show(Page::SignIn); });
    connect(settings, &IconButton::clicked, this, [&app] { app.navigator.show(Page::Settings); });
}

void ConnectPage::resizeEvent(QResizeEvent*) {
    const bool wide = window_class_for_width(width()) == QuillomarWindowClass::Desktop;
    rail_->setVisible(wide);
    settings_button_->setVisible(!wide);  // the rail has the same button
}

}  // namespace quillomar::app

#include "app/ui/sign_in/account_console_page.h"

#include <QPainter>
#include <QUrl>

#include "app/ui/controls/common_widgets.h"
#include "app/ui/controls/containers.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/controls/scroll_page.h"
#include "app/ui/controls/window_class.h"
#include "app/ui/sign_in/login_dialog.h"
#include "app/ui/theme/drawing.h"
#include "platform/deployment.h"

namespace quillomar::app {
namespace {

constexpr int kCardWidth = 440;

constexpr Text kBack{u"Back to Connect", u"返回连接", u"返回連線"};
constexpr Text kCaptionText{u"Quillomar Account", u"Quillomar Account", u"Quillomar 帳號"};
constexpr Text kConsole{u"Quillomar Console", u"Quillomar Console", u"Quillomar 主控台"};
constexpr Text kConsoleSubtitle{u"Account and team devices", u"账号、团队设备与 MFA 会话", u"帳號與團隊裝置"};
constexpr Text kIdService{u"ID service", u"身份服务", u"身分服務"};
constexpr Text kNote{u"Sign in to see your computers and to connect to them.",
                     u"Account mode 管理云端身份；远程连接入口保留在 Connect mode。",
                     u"登入後即可查看並連線到你的電腦。"};

constexpr QColor kCardTop{0x16, 0x3A, 0x42}, kCardBottom{0x0B, 0x1D, 0x24};
constexpr QColor kLight{255, 255, 255, 235}, kFaint{255, 255, 255, 150}, kDot{0x6F, 0xCF, 0xDB};

/// The icon on the card. It is the same in both themes, because the card is always dark.
class Tile : public QWidget {
 public:
    Tile() { setFixedSize(40, 40); }

 protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        draw_box(painter, rect(), kCardRadius, QColor(255, 255, 255, 26));
        draw_icon(painter, rect(), "person-gear", 20, kDot);
    }
};

class Dot : public QWidget {
 public:
    Dot() { setFixedSize(6, 6); }

 protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        draw_box(painter, rect(), 3, kDot);
    }
};

class ConsoleCard : public QWidget {
 public:
    explicit ConsoleCard(bool compact) {
        setObjectName("console-card");
        const QString host = QUrl(QString::fromUtf8(platform::kAccountOrigin.data(),
                                                    static_cast<qsizetype>(platform::kAccountOrigin.size())))
                                 .host();
        auto* const head = row({new Tile, 12,
                                stretched(column({new Label(kConsole, kTitle, kLight), 2,
                                                  new Label(kConsoleSubtitle, kSmall, kFaint)}))});
        auto* const body =
            column({head, compact ? 18 : 32, info(kIdService, LocalizedText(host))}, {24, 24, 24, 24});
        if (!compact) add(*body, {kStretch});
        add(*body, {compact ? 18 : 24, new Label(kNote, kSmall, kFaint)});
        setLayout(body);
        if (!compact) setFixedWidth(kCardWidth);
    }

 protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        QLinearGradient surface(0, 0, width(), height());
        surface.setColorAt(0, kCardTop);
        surface.setColorAt(1, kCardBottom);
        painter.setPen(Qt::NoPen);
        painter.setBrush(surface);
        painter.drawRoundedRect(rect(), kDialogRadius, kDialogRadius);
    }

 private:
    static QLayout* info(const Text& label, LocalizedText value) {
        auto* const name = new Label(label, kSmall, kFaint);
        name->setFixedWidth(112);
        auto* const content = new Label(std::move(value), kSmall, kLight);
        content->set_lines(1);
        return row({centred(new Dot), 10, name, stretched(content)});
    }
};

}  // namespace

AccountConsolePage::AccountConsolePage(App& app)
    : wide_card_(new ConsoleCard(false)), narrow_card_(new ConsoleCard(true)) {
    auto* const back = new MacButton("account-back-button", kBack, MacButtonVariant::Plain,
                                     MacButtonSize::Small, "arrow-left");
    auto* const login = new LoginDialog(app);
    const auto leave = [&app] { app.navigator.show(Page::Connect); };
    connect(back, &MacButton::clicked, this, leave);
    connect(login, &LoginDialog::closed, this, leave);
    const auto update_back_button = [back, login] { back->set_ready(login->can_be_left()); };
    connect(login, &LoginDialog::changed, this, update_back_button);
    update_back_button();

    auto* const header = row({back, kStretch, new Label(kCaptionText, kSmall, &AppPalette::label_secondary)},
                             {12, 12, 16, 12});
    auto* const panel = column({narrow_card_, 16, row({kStretch, stretched(login, 8), kStretch}), kStretch});
    auto* const version = new Label("account-version", LocalizedText("v" + app.start.app_version()),
                                    TextStyle{10, 400, true}, &AppPalette::label_tertiary);
    setLayout(
        column({header, stretched(row({16, wide_card_, stretched(new ScrollPage(panel))}, {0, 0, 0, 16})),
                new Divider, make_widget(row({version, kStretch}, {12, 7, 12, 7}))}));
}

void AccountConsolePage::resizeEvent(QResizeEvent* event) {
    const bool wide = window_class_for_width(width()) == QuillomarWindowClass::Desktop;
    wide_card_->setVisible(wide);
    narrow_card_->setVisible(!wide);
    QWidget::resizeEvent(event);
}

}  // namespace quillomar::app

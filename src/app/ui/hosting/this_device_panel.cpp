#include "app/ui/hosting/this_device_panel.h"

#include <QPainter>
#include <QSysInfo>

#include "app/core/common/app_logger.h"
#include "app/core/common/coroutine.h"
#include "app/core/hosting/host_texts.h"
#include "app/ui/controls/containers.h"
#include "app/ui/controls/copy_button.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/hosting/add_this_computer_dialog.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr Text kThisDevice{u"This device · How others connect", u"本设备 · 供他人连接",
                           u"本裝置 · 供他人連線"};
constexpr Text kTurnedOff{u"Others can't connect to this computer. Allow remote control to get an access ID.",
                          u"其他人无法连接本机。允许远程控制后即可获得访问 ID。",
                          u"其他人無法連線到本機。允許遠端控制後即可取得存取 ID。"};
constexpr Text kNoAccessIdYet{u"No access ID yet. Finish the setup to get one.",
                              u"还没有访问 ID。完成设置后即可获得。", u"還沒有存取 ID。完成設定後即可取得。"};
constexpr Text kNotLoaded{u"The access ID could not be loaded.", u"未能加载访问 ID。", u"無法載入存取 ID。"};
constexpr Text kOtherAccount{
    u"This computer belongs to another account. Devices of that account can connect.",
    u"本机属于其他账号，该账号的设备可以连接本机。", u"本機屬於其他帳號，該帳號的裝置可以連線到本機。"};
constexpr Text kOtherAccountTurnedOff{
    u"This computer belongs to another account. If you allow remote control, devices of that account can connect.",
    u"本机属于其他账号。如果允许远程控制，该账号的设备就可以连接本机。",
    u"本機屬於其他帳號。如果允許遠端控制，該帳號的裝置就可以連線到本機。"};
constexpr Text kSetUp{u"Set up", u"去设置", u"前往設定"};

constexpr Text kPassword{u"Access password", u"访问密码", u"存取密碼"};
constexpr Text kNotSet{u"Not set", u"未设置", u"未設定"};
constexpr Text kHidden{u"••••••••"};
constexpr Text kConfigured{u"Configured", u"已设置", u"已設定"};
constexpr Text kShowStatus{u"Show password status", u"显示密码状态", u"顯示密碼狀態"};
constexpr Text kUpdatePassword{u"Update access password", u"更新访问密码", u"更新存取密碼"};
constexpr Text kUnattended{u"Unattended access", u"无人值守访问", u"無人值守存取"};
constexpr Text kHost{u"Host", u"主机", u"主機"};
constexpr Text kTechnicalId{u"Technical ID", u"技术标识", u"技術識別碼"};
constexpr Text kControllers{u"Authorized controllers: %1", u"已授权控制端：%1", u"已授權控制端：%1"};
constexpr Text kTrustCenter{u"Trust Center", u"信任中心", u"信任中心"};
constexpr Text kManage{u"Manage", u"管理", u"管理"};

/// A row with a label on the left and its value on the right, above a line. `note` is shown below them.
class PanelRow : public QWidget {
 public:
    PanelRow(LocalizedText name, const std::vector<LayoutItem>& value, Label* note = nullptr) {
        constexpr int kHeight = 42, kNoteMargin = 12;
        QHBoxLayout* const content =
            row({new Label(std::move(name), kBody, &AppPalette::label_secondary), 12});
        add(*content, value);
        QWidget* const line = make_widget(content);
        line->setFixedHeight(kHeight);
        std::vector<LayoutItem> lines{line};
        if (note) {
            note->setContentsMargins(0, 0, 0, kNoteMargin);
            lines.emplace_back(note);
        }
        setLayout(column(lines));
    }

 protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        const double line = hairline(painter);
        painter.fillRect(QRectF(0, height() - line, width(), line), app_palette().separator);
    }
};

Label* value_label(const char* name, const TextStyle& type = kBody) {
    auto* const label = new Label(name, {}, type);
    label->setAlignment(Qt::AlignRight);
    label->set_lines(1);
    return label;
}

}  // namespace

QWidget* make_this_device_panel(App& app) { return new ThisDevicePanel(app); }

/// Shows the access ID in large digits, or in smaller ones if there isn't enough space.
class ThisDevicePanel::AccessId : public QWidget {
 public:
    AccessId() {
        setObjectName("home-access-id");
        setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
        setFixedHeight(line_height(kDigits));
    }
    void set_id(const QString& id) {
        groups_ = group_access_id(id);
        setAccessibleName(groups_.join(u' '));
        update();
    }

 protected:
    void paintEvent(QPaintEvent*) override {
        double width = 2 * kGap;
        for (const QString& group : groups_) width += text_width(group, kDigits);
        QPainter painter(this);
        const double scale = std::min(1.0, this->width() / width);
        painter.translate(0, height() * (1 - scale) / 2);
        painter.scale(scale, scale);
        double x = 0;
        for (qsizetype i = 0; i < groups_.size(); ++i) {
            const double group = text_width(groups_[i], kDigits);
            const AppPalette& theme = app_palette();
            draw_text(painter, QRectF(x, 0, group + 1, height()), groups_[i], kDigits,
                      i == 1 ? theme.accent : theme.label_primary);
            x += group + kGap;
        }
    }

 private:
    static constexpr TextStyle kDigits{40, kSemibold, true};
    static constexpr double kGap = 18;

    QStringList groups_;
};

ThisDevicePanel::ThisDevicePanel(App& app)
    : app_(app),
      grant_(new GrantExpiryBanner),
      access_id_(new AccessId),
      access_id_row_(new QWidget),
      no_access_id_row_(new QWidget),
      no_access_id_(new Label("home-no-access-id", {}, kBody, &AppPalette::label_secondary)),
      password_(value_label("home-password-status")),
      eye_(new IconButton("home-password-eye", "eye", kShowStatus)),
      desktop_note_(new DesktopNote("home-desktop-note")),
      unattended_(new AppSwitch("home-unattended-access", kUnattended)),
      technical_id_(value_label("home-technical-id", kMono)),
      trust_(new Label("home-trust-strip", {}, kCaption, &AppPalette::label_secondary)) {
    auto* const copy = new CopyIconButton("home-access-id-copy");
    access_id_row_->setLayout(row({stretched(access_id_), 12, copy}));
    auto* const set_up =
        new MacButton("home-host-set-up", kSetUp, MacButtonVariant::Secondary, MacButtonSize::Small);
    no_access_id_row_->setLayout(row({stretched(no_access_id_), 12, set_up}));
    auto* const update_password = new IconButton("home-password-update", "arrow-clockwise", kUpdatePassword);
    auto* const allowed = new AllowSwitch("home-allow-remote-control", kAllowRemoteControl, app);
    auto* const host = value_label("home-host-name");
    host->set_text(LocalizedText(QSysInfo::machineHostName()));
    auto* const manage =
        new MacButton("home-trust-manage", kManage, MacButtonVariant::Plain, MacButtonSize::Small);

    setLayout(column({new Card(column({
        new Label("home-identity-title", kThisDevice, kTitle),
        12,
        grant_,
        14,
        make_widget(column({access_id_row_, no_access_id_row_})),
        10,
        new PanelRow(kPassword, {stretched(password_), 8, eye_, 4, update_password}),
        new PanelRow(kAllowRemoteControl, {kStretch, allowed}, desktop_note_),
        new PanelRow(kUnattended, {kStretch, unattended_}),
        new PanelRow(kHost, {stretched(host)}),
        new PanelRow(kTechnicalId, {stretched(technical_id_)}),
        10,
        row({stretched(trust_), 12, manage}),
    }))}));

    connect(grant_, &ClickableWidget::clicked, this, [this] { app_.navigator.show(Page::TrustCenter); });
    connect(manage, &MacButton::clicked, this, [this] { app_.navigator.show(Page::TrustCenter); });
    connect(copy, &CopyIconButton::clicked, this,
            [this, copy] { copy->copy(app_.this_computer.access_id()); });
    connect(set_up, &MacButton::clicked, this, &ThisDevicePanel::open_host_settings);
    connect(update_password, &IconButton::clicked, this, &ThisDevicePanel::open_host_settings);
    connect(unattended_, &AppSwitch::toggle_requested, this, &ThisDevicePanel::open_host_settings);
    connect(&app.this_computer, &ThisComputer::hosting_settled, this, &ThisDevicePanel::hosting_settled);
    connect(&app.registration, &Registration::changed, this, &ThisDevicePanel::refresh);
    connect(&app.registration, &Registration::changed, this, &ThisDevicePanel::ask_for_code);
    connect(&app.navigator, &Navigator::changed, this, &ThisDevicePanel::ask_for_code);
    connect(eye_, &IconButton::clicked, this, [this] {
        show_password_status_ = !show_password_status_;
        refresh_password();
    });
    connect(&app.this_computer, &ThisComputer::changed, this, &ThisDevicePanel::refresh);
    connect(&app.trust_center, &TrustCenter::changed, this, &ThisDevicePanel::refresh);
    connect(&app.device_list, &DeviceList::changed, this, &ThisDevicePanel::refresh);
    connect(&app.device_list, &DeviceList::loaded, this, [this] { app_.this_computer.refresh(); });
    app.this_computer.refresh();
    refresh_desktop_note();
    refresh();
}

void ThisDevicePanel::refresh() {
    const ThisComputer& computer = app_.this_computer;
    const auto& auth = computer.auth();
    const QString id = computer.access_id();
    grant_->show_expiry(app_.trust_center.home_grant_expiry());
    access_id_->set_id(id);
    const auto& service = computer.service();  // std::nullopt until it is known
    const bool is_turned_off = service && !service->installed;
    const bool shows_id = !is_turned_off && !id.isEmpty();
    access_id_row_->setVisible(shows_id);
    no_access_id_row_->setVisible(service && !shows_id);
    const bool is_foreign = app_.registration.host().error == "ownership_conflict";
    const Text& other_account = is_turned_off ? kOtherAccountTurnedOff : kOtherAccount;
    no_access_id_->set_text(is_foreign                          ? other_account
                            : is_turned_off                     ? kTurnedOff
                            : !app_.device_list.error().empty() ? kNotLoaded
                                                                : kNoAccessIdYet);
    refresh_password();
    unattended_->set_on(auth && auth->mode == HostAuthModeOption::PermanentPassword);
    technical_id_->set_text(LocalizedText(short_technical_id(QString::fromStdString(computer.host_id()))));
    const auto& controllers = computer.authorized_controllers();
    trust_->set_text(controllers ? LocalizedText(kControllers, {QString::number(*controllers)})
                                 : LocalizedText(kTrustCenter));
}

void ThisDevicePanel::hosting_settled(bool on, const HostHelperError* failure) {
    code_prompt_pending_ = on && !failure;
    ask_for_code();
    refresh_desktop_note();
    if (!failure) return;
    log_error("host", "allow remote control failed",
              failure->detail.empty() ? failure->text().to_string().toStdString() : failure->detail);
    if (app_.navigator.pages().back() != Page::HostSettings)  // that page shows the error itself
        app_.navigator.show_notice(Notice{.text = failure->text(), .time = std::chrono::seconds(10)});
}

QFuture<void> ThisDevicePanel::refresh_desktop_note() {
    desktop_note_->show_permissions(co_await app_.this_computer.probe_host_permissions());
}

void ThisDevicePanel::ask_for_code() {
    const Page page = app_.navigator.pages().back();
    const HostRegistration& host = app_.registration.host();
    const bool is_needed = host.state == HostRegistration::State::Failed && host.needs_totp;
    if (!code_prompt_pending_ || !is_needed || (page != Page::Home && page != Page::HostSettings)) return;
    code_prompt_pending_ = false;
    AddThisComputerDialog::open(this, app_.registration);
}

void ThisDevicePanel::refresh_password() {
    const auto& auth = app_.this_computer.auth();
    const bool is_set = auth && auth->password_set;
    password_->set_text(!is_set ? kNotSet : show_password_status_ ? kConfigured : kHidden);
    eye_->setEnabled(is_set);
    eye_->set_icon(show_password_status_ ? "eye-slash" : "eye");
}

}  // namespace quillomar::app

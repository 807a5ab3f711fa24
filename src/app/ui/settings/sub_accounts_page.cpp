#include "app/ui/settings/sub_accounts_page.h"

#include <QPainter>
#include <algorithm>

#include "app/core/account/initial_password.h"
#include "app/core/common/common_texts.h"
#include "app/core/common/coroutine.h"
#include "app/core/common/system_clipboard.h"
#include "app/ui/controls/containers.h"
#include "app/ui/controls/copy_button.h"
#include "app/ui/controls/layout.h"
#include "app/ui/settings/settings_row.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr Text kSubAccounts{u"Sub-accounts", u"子账号", u"子帳號"};
constexpr Text kEmail{u"Email", u"邮箱", u"電子郵件"};
constexpr Text kDisplayName{u"Display name", u"显示名", u"顯示名稱"};
constexpr Text kInitialPassword{u"Initial password", u"初始密码", u"初始密碼"};
constexpr Text kRole{u"Role", u"角色", u"角色"};
constexpr Text kCreate{u"Create", u"创建", u"建立"};
constexpr Text kLoading{u"Loading…", u"读取中...", u"讀取中…"};
constexpr Text kNone{u"No sub-accounts yet", u"暂无子账号", u"尚無子帳號"};
constexpr Text kDisable{u"Disable", u"禁用", u"停用"};
constexpr Text kPassItOn{u"Initial password of %1. Pass it on now: it can't be looked up later.",
                         u"%1 的初始密码。请立即转交，之后将无法再次查看。",
                         u"%1 的初始密碼。請立即轉交，之後將無法再次檢視。"};
constexpr Text kDone{u"Done", u"完成", u"完成"};

constexpr int kRoleWidth = 120;
const QString kAdmin = "ADMIN", kOperator = "OPERATOR", kViewer = "VIEWER";

constexpr Text kRolesAndStates[] = {{u"Admin", u"ADMIN", u"管理員"},
                                    {u"Operator", u"OPERATOR", u"操作員"},
                                    {u"Viewer", u"VIEWER", u"檢視者"},
                                    {u"Active", u"ACTIVE", u"使用中"},
                                    {u"Disabled", u"DISABLED", u"已停用"}};

/// Returns the text for a role or state, which the account service sends in upper case.
LocalizedText label_for(const QString& name) {
    const auto known = std::ranges::find_if(kRolesAndStates, [&](const Text& each) {
        return QString::fromUtf16(each.english).toUpper() == name;
    });
    return known == std::end(kRolesAndStates) ? LocalizedText(name) : *known;
}

PopoverMenuButton* role_menu(const QString& name, const QString& current) {
    std::vector<PopoverMenuOption> roles;
    for (const QString& role : {kAdmin, kOperator, kViewer}) roles.emplace_back(role, label_for(role));
    if (current != kAdmin && current != kOperator && current != kViewer)
        roles.emplace_back(current, LocalizedText(current));
    auto* const menu = new PopoverMenuButton("", kRole, std::move(roles), kRoleWidth);
    menu->setObjectName(name);
    menu->set_current(current);
    return menu;
}

/// A box for information that the user must not overlook.
class TintedBox : public QWidget {
 public:
    explicit TintedBox(QLayout* content) {
        content->setContentsMargins(12, 10, 12, 10);
        setLayout(content);
    }

 protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        draw_tinted_box(painter, rect(), kCardRadius, app_palette().accent);
    }
};

QLayout* labelled(const Text& label, MacTextField* field) {
    field->set_label(label);
    return column({new Label(label, kSmall, &AppPalette::label_secondary), 4, field});
}

}  // namespace

SubAccountsPage::SubAccountsPage(SubAccounts& accounts)
    : accounts_(accounts),
      refresh_(new IconButton("sub-accounts-refresh", "arrow-clockwise", kRefresh)),
      email_(new MacTextField("sub-account-email")),
      display_name_(new MacTextField("sub-account-display-name")),
      password_(new PasswordField("sub-account-password")),
      role_(role_menu("sub-account-role", kViewer)),
      create_(new MacButton("sub-account-create", kCreate, MacButtonVariant::Accent)),
      error_(new Label("sub-accounts-error", {}, kSmall, &AppPalette::danger)),
      state_(new Label("sub-accounts-state", {}, kBody, &AppPalette::label_secondary)),
      first_passwords_(column({})),
      list_(column({})),
      wanted_role_(kViewer) {
    password_->setText(generate_initial_password());
    auto* const title = new Label(kSubAccounts, kStrong);
    setLayout(
        column({new Card(column({settings_heading("diagram-3", title, new Label(LocalizedText()), refresh_),
                                 12, form(), 12, error_, first_passwords_, 16, state_, list_}),
                         16)}));

    connect(refresh_, &QAbstractButton::clicked, &accounts, &SubAccounts::refresh);
    connect(create_, &MacButton::clicked, this, &SubAccountsPage::create);
    connect(role_, &PopoverMenuButton::chosen, this, [this](const QVariant& role) {
        wanted_role_ = role.toString();
        role_->set_current(wanted_role_);
    });
    connect(&accounts, &SubAccounts::changed, this, &SubAccountsPage::refresh);
    accounts.refresh();
    refresh();
}

QLayout* SubAccountsPage::form() {
    for (MacTextField* const field : {email_, display_name_, password_})
        connect(field, &QLineEdit::returnPressed, this, &SubAccountsPage::create);
    QLayout* const role =
        column({new Label(kRole, kSmall, &AppPalette::label_secondary), 7, role_, kStretch});
    return column(
        {row({stretched(labelled(kEmail, email_)), 12, stretched(labelled(kDisplayName, display_name_))}), 12,
         row({stretched(labelled(kInitialPassword, password_)), 12, role, 12, column({kStretch, create_})})});
}

QFuture<void> SubAccountsPage::create() {
    NewSubAccount account{email_->text(), display_name_->text(), password_->text(), wanted_role_};
    const bool created = co_await accounts_.create(std::move(account));
    if (!created) co_return;
    email_->clear();
    display_name_->clear();
    password_->setText(generate_initial_password());
}

void SubAccountsPage::refresh() {
    const bool busy = accounts_.busy();
    error_->set_text(accounts_.error());
    if (!accounts_.items().empty())
        state_->set_text({});
    else if (busy)
        state_->set_text(kLoading);
    else
        state_->set_text(accounts_.known() ? LocalizedText(kNone) : LocalizedText());
    if (shown_passwords_ != accounts_.first_passwords()) show_first_passwords();
    if (shown_accounts_ != accounts_.items()) show_accounts();
    refresh_->setEnabled(!busy);
    create_->set_ready(!busy);
    for (MacButton* const button : disable_buttons_) button->set_ready(!busy);
}

void SubAccountsPage::show_first_passwords() {
    shown_passwords_ = accounts_.first_passwords();
    clear(*first_passwords_);
    for (const auto& first : shown_passwords_) add(*first_passwords_, {12, first_password_row(first)});
}

void SubAccountsPage::show_accounts() {
    shown_accounts_ = accounts_.items();
    disable_buttons_.clear();
    clear(*list_);
    int number = 0;
    for (const SubAccount& account : shown_accounts_)
        add(*list_, {number == 0 ? 16 : 10, new Divider, 10, account_row(account, number++)});
}

QWidget* SubAccountsPage::first_password_row(const SubAccounts::FirstPassword& first) {
    keep_secret_local(first.password);
    auto* const password = new PasswordField("sub-account-first-password");
    password->set_label({kPassItOn, {first.email}});
    password->setText(first.password);
    password->setReadOnly(true);
    password->setTextMargins(-2, 0, 0, 0);  // aligned with the text above
    auto* const copy = new CopyIconButton("sub-account-first-password-copy");
    auto* const done = new MacButton("sub-account-first-password-done", kDone);
    connect(copy, &QAbstractButton::clicked, this, [copy, first] { copy->copy(first.password); });
    connect(done, &MacButton::clicked, this,
            [this, first] { accounts_.dismiss_first_password(first.email); });
    return new TintedBox(column({new Label(LocalizedText(kPassItOn, {first.email})), 8,
                                 row({stretched(password), 4, copy, 12, done})}));
}

QWidget* SubAccountsPage::account_row(const SubAccount& account, int number) {
    const auto name = [number](const char* what) {
        return QString("sub-account-%1-%2").arg(number).arg(what);
    };
    auto* const title = new Label(LocalizedText(QString::fromStdString(account.display_name)), kStrong);
    title->set_lines(1);
    auto* const details =
        new Label(LocalizedText(QString("%1 · L%2 · %3")
                                    .arg(QString::fromStdString(account.email))
                                    .arg(account.depth)
                                    .arg(label_for(QString::fromStdString(account.status)).to_string())),
                  kSmall, &AppPalette::label_secondary);
    details->setObjectName(name("details"));
    details->set_lines(1);

    PopoverMenuButton* const role = role_menu(name("role"), QString::fromStdString(account.role_in_tenant()));
    role->setAccessibleDescription(title->text());
    connect(role, &PopoverMenuButton::chosen, this, [this, id = account.id](const QVariant& chosen) {
        accounts_.change_role(id, chosen.toString().toStdString());
    });
    auto* const disable = new MacButton("", kDisable);
    disable->setObjectName(name("disable"));
    disable->setAccessibleDescription(title->text());
    disable->set_ready(false);
    connect(disable, &MacButton::clicked, this, [this, id = account.id] { accounts_.disable(id); });
    if (!account.disabled()) disable_buttons_.push_back(disable);
    return make_widget(row({stretched(column({title, 2, details})), 12, role, 12, disable}));
}

}  // namespace quillomar::app

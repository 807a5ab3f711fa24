#pragma once

#include "app/core/account/sub_accounts.h"
#include "app/ui/controls/icon_button.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/controls/popover_menu.h"
#include "app/ui/controls/text_field.h"

namespace quillomar::app {

/// The section of the settings in which users manage the accounts below their own.
class SubAccountsPage : public QWidget {
    Q_OBJECT
 public:
    explicit SubAccountsPage(SubAccounts& accounts);

 private:
    QLayout* form();
    QWidget* first_password_row(const SubAccounts::FirstPassword& first);
    QWidget* account_row(const SubAccount& account, int number);
    QFuture<void> create();
    void refresh();
    void show_first_passwords();
    void show_accounts();

    SubAccounts& accounts_;
    IconButton* const refresh_;
    MacTextField* const email_;
    MacTextField* const display_name_;
    MacTextField* const password_;
    PopoverMenuButton* const role_;
    MacButton* const create_;
    Label* const error_;
    Label* const state_;
    QVBoxLayout* const first_passwords_;
    QVBoxLayout* const list_;

    QString wanted_role_;
    std::vector<SubAccounts::FirstPassword> shown_passwords_;
    std::vector<SubAccount> shown_accounts_;
    std::vector<MacButton*> disable_buttons_;  // only for accounts that can be disabled
};

}  // namespace quillomar::app

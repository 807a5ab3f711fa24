#pragma once

#include <QFuture>
#include <QObject>
#include <optional>
#include <vector>

#include "app/core/account/api_error.h"
#include "app/core/common/words.h"

namespace quillomar::app {

class AccountSessionManager;

struct SubAccount {
    std::string id;
    std::string email;
    std::string display_name;
    std::string role;
    std::optional<std::string> tenant_role;
    std::string status;
    std::int32_t depth = 0;  ///< 1 for those right below the top
    JSON_RECORD(SubAccount, id, email, camel(display_name), role, camel(tenant_role), status, depth)

    const std::string& role_in_tenant() const { return tenant_role ? *tenant_role : role; }
    bool disabled() const { return status == "DISABLED"; }
};

struct NewSubAccount {
    QString email;
    QString display_name;
    QString password;
    QString role;
};

/// The accounts that the signed-in person keeps for others. One thing at a time: what is asked for while
/// something else is under way doesn't happen.
class SubAccounts : public QObject {
    Q_OBJECT
 public:
    explicit SubAccounts(AccountSessionManager& account);

    const std::vector<SubAccount>& items() const { return items_; }
    /// Whether the service has told the list.
    bool known() const { return known_; }
    bool busy() const { return busy_; }
    /// Why the last thing that was asked for didn't happen.
    const Words& error() const { return error_; }

    /// Asks the service for the list.
    QFuture<void> refresh();
    /// False when there is no new account.
    QFuture<bool> create(NewSubAccount account);
    QFuture<void> change_role(std::string id, std::string role);
    QFuture<void> disable(std::string id);

    /// Of accounts that were made here: nobody can look these passwords up again, so they stay until the
    /// person has passed them on.
    struct FirstPassword {
        QString email;
        QString password;
        bool operator==(const FirstPassword&) const = default;
    };
    const std::vector<FirstPassword>& first_passwords() const { return first_passwords_; }
    void dismiss_first_password(const QString& email);

 Q_SIGNALS:
    void changed();

 private:
    bool begin();
    void end(Words error = {});
    void forget();
    QFuture<void> load();
    /// False when the service refuses it; then that is the end.
    QFuture<bool> send(std::string method, std::string path, std::string body);

    AccountSessionManager& account_;
    std::int64_t generation_ = 0;  // of the session that all this belongs to
    std::vector<SubAccount> items_;
    bool known_ = false;
    bool busy_ = false;
    Words error_;
    std::vector<FirstPassword> first_passwords_;
};

}  // namespace quillomar::app

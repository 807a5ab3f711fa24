#pragma once

#include <QFuture>
#include <QObject>
#include <optional>
#include <vector>

#include "app/core/account/api_error.h"
#include "app/core/common/localized_text.h"

namespace quillomar::app {

class AccountSessionManager;

struct SubAccount {
    std::string id;
    std::string email;
    std::string display_name;
    std::string role;
    std::optional<std::string> tenant_role;
    std::string status;
    std::int32_t depth = 0;  ///< 1 directly below the top account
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

/// The accounts that the signed-in user manages for others. Only one operation runs at a time; others are
/// ignored until it has finished.
class SubAccounts : public QObject {
    Q_OBJECT
 public:
    explicit SubAccounts(AccountSessionManager& account);

    const std::vector<SubAccount>& items() const { return items_; }
    /// Returns true once the service has sent the list.
    bool known() const { return known_; }
    bool busy() const { return busy_; }
    /// Returns the reason why the last operation has failed.
    const LocalizedText& error() const { return error_; }

    /// Requests the list from the service.
    QFuture<void> refresh();
    /// Returns false if no account was created.
    QFuture<bool> create(NewSubAccount account);
    QFuture<void> change_role(std::string id, std::string role);
    QFuture<void> disable(std::string id);

    /// The initial password of an account that was created here. It can't be looked up again, so it is kept
    /// until the user has passed it on.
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
    void end(LocalizedText error = {});
    void forget();
    QFuture<void> load();
    /// Returns false if the service has rejected the request, or the session has changed. The operation has
    /// ended then.
    QFuture<bool> send(std::string method, std::string path, std::string body);

    AccountSessionManager& account_;
    std::int64_t generation_ = 0;  // generation of the session that the members below belong to
    std::vector<SubAccount> items_;
    bool known_ = false;
    bool busy_ = false;
    LocalizedText error_;
    std::vector<FirstPassword> first_passwords_;
};

}  // namespace quillomar::app

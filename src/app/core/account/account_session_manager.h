#pragma once

#include <QFuture>
#include <QObject>
#include <expected>
#include <optional>

#include "app/core/common/library.h"
#include "client/bridge/account_records.h"

namespace quillomar::app {

/// Who is signed in: the one owner of the account's session.
class AccountSessionManager : public QObject {
    Q_OBJECT
 public:
    explicit AccountSessionManager(Library& library) : library_(library) {}

    const std::optional<bridge::AccountSession>& session() const { return session_; }

    /// Takes up the login that was saved when the app ran last. Gives the reason when that can't be told.
    QFuture<std::expected<void, QString>> restore_account_session_once();

 Q_SIGNALS:
    void changed();
    /// Whoever caused it.
    void signed_out();

 private:
    Library& library_;
    std::optional<bridge::AccountSession> session_;
};

}  // namespace quillomar::app

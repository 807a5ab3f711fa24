#pragma once

#include <QFuture>
#include <QObject>

#include "app/core/account/account_session_manager.h"

namespace quillomar::app {

class App;

/// Starts the app: restores the saved login, and then opens the home page, the sign-in page or the connect
/// page.
class Start : public QObject {
    Q_OBJECT
 public:
    enum class Phase { InitBridge, RestoreSession, Navigating, Error };

    explicit Start(App& app) : app_(app) {}

    /// Starts the sequence. Call it again to retry after a failure, or if it takes long.
    void run();
    /// Opens the connect page after a failure. The saved login stays until a user signs in.
    void continue_signed_out();

    Phase phase() const { return phase_; }
    /// Returns the error to show in Phase::Error.
    const RestoreFailure& failure() const { return failure_; }
    /// Returns true if the start takes longer than five seconds.
    bool slow() const { return slow_; }
    /// Returns "unknown" until the client library has reported its version.
    const QString& app_version() const { return app_version_; }

 Q_SIGNALS:
    void changed();

 private:
    QFuture<void> run_startup_sequence(int run);
    void init_bridge_and_settings();
    void enter(Phase phase);

    App& app_;
    Phase phase_ = Phase::InitBridge;
    RestoreFailure failure_;
    QString app_version_ = QStringLiteral("unknown");
    bool slow_ = false;
    int runs_ = 0;
};

}  // namespace quillomar::app

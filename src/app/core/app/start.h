#pragma once

#include <QFuture>
#include <QObject>

#include "app/core/account/account_session_manager.h"

namespace quillomar::app {

class App;

/// From the first picture to the connect page, or the home page of whoever is signed in.
class Start : public QObject {
    Q_OBJECT
 public:
    enum class Phase { InitBridge, RestoreSession, Navigating, Error };

    explicit Start(App& app) : app_(app) {}

    /// Also once more, after a failure or when it takes long.
    void run();
    /// Opens the connect page after a failure. The saved login stays until a user signs in.
    void continue_signed_out();

    Phase phase() const { return phase_; }
    /// Why it failed.
    const RestoreFailure& failure() const { return failure_; }
    /// It takes longer than 5 seconds.
    bool slow() const { return slow_; }
    /// "unknown" until the client library has told it.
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

#pragma once

#include <QObject>

#include "app/core/account/account_session_manager.h"
#include "app/core/common/stage.h"

namespace quillomar::app {

/// From the first picture to the connect page, or the home page of whoever is signed in.
class Start : public QObject {
    Q_OBJECT
 public:
    enum class Phase { InitBridge, RestoreSession, Navigating, Error };

    Start(Library& library, AccountSessionManager& account, Stage& stage)
        : library_(library), account_(account), stage_(stage) {}

    /// Also once more, after a failure or when it takes long.
    void run();

    Phase phase() const { return phase_; }
    /// Why it failed.
    const QString& failure() const { return failure_; }
    /// It takes longer than 5 seconds.
    bool slow() const { return slow_; }

 Q_SIGNALS:
    void changed();

 private:
    QFuture<void> one_run(int number);
    void enter(Phase phase);

    Library& library_;
    AccountSessionManager& account_;
    Stage& stage_;
    Phase phase_ = Phase::InitBridge;
    QString failure_;
    bool slow_ = false;
    int runs_ = 0;
};

}  // namespace quillomar::app

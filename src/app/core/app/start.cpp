#include "app/core/app/start.h"

#include <QTimer>

#include "app/core/common/coroutine.h"

namespace quillomar::app {

constexpr std::chrono::seconds kSlowAfter{5};

void Start::run() {
    const int number = ++runs_;
    failure_.clear();
    slow_ = false;
    enter(Phase::InitBridge);
    QTimer::singleShot(kSlowAfter, this, [this, number] {
        if (number != runs_ || phase_ == Phase::Navigating) return;
        slow_ = true;
        Q_EMIT changed();
    });
    one_run(number);
}

QFuture<void> Start::one_run(int number) {
    enter(Phase::RestoreSession);
    const auto restored = co_await account_.restore_account_session_once();
    if (number != runs_ || phase_ == Phase::Navigating) co_return;
    if (!restored) {
        failure_ = restored.error();
        enter(Phase::Error);
        co_return;
    }
    enter(Phase::Navigating);
    stage_.show(account_.session() ? Page::Home : Page::Connect);
}

void Start::enter(Phase phase) {
    phase_ = phase;
    Q_EMIT changed();
}

}  // namespace quillomar::app

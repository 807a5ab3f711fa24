#pragma once

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QFuture>
#include <QThread>

namespace quillomar::app::testing {

/// Runs the event loop until the condition is true. Returns false after 30 seconds, which is long enough even
/// for a busy machine.
template <typename Condition>
bool wait_until(Condition&& condition) {
    QElapsedTimer time;
    time.start();
    while (!condition()) {
        if (time.elapsed() > 30'000) return false;
        QCoreApplication::processEvents(QEventLoop::AllEvents, 5);
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        QThread::yieldCurrentThread();
    }
    return true;
}

/// Runs the event loop until all pending events have been handled.
inline void process_pending_events() {
    for (int round = 0; round < 5; ++round) {
        QCoreApplication::sendPostedEvents();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        QCoreApplication::processEvents();
    }
}

/// Runs the event loop until the future is finished, and returns its result.
template <typename T>
T result(QFuture<T> future) {
    if (!wait_until([&] { return future.isFinished(); })) qFatal("The future was not finished in time");
    if constexpr (!std::is_void_v<T>) return future.result();
}

}  // namespace quillomar::app::testing

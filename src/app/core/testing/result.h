#pragma once

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QFuture>
#include <QThread>

namespace quillomar::app::testing {

/// Lets the app work until it is so, for 30 seconds at most: on a busy machine everything takes its time.
template <typename Condition>
bool wait_until(Condition&& is_so) {
    QElapsedTimer time;
    time.start();
    while (!is_so()) {
        if (time.elapsed() > 30'000) return false;
        QCoreApplication::processEvents(QEventLoop::AllEvents, 5);
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        QThread::yieldCurrentThread();
    }
    return true;
}

/// Lets the app do all that it can do now.
inline void settle() {
    for (int round = 0; round < 5; ++round) {
        QCoreApplication::sendPostedEvents();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        QCoreApplication::processEvents();
    }
}

/// Lets the app work until the answer is there, and gives it.
template <typename T>
T result(QFuture<T> future) {
    if (!wait_until([&] { return future.isFinished(); })) qFatal("No answer has come");
    if constexpr (!std::is_void_v<T>) return future.result();
}

}  // namespace quillomar::app::testing

#pragma once

#include <QFutureWatcher>
#include <QPromise>
#include <QTimer>
#include <chrono>
#include <memory>
#include <optional>

namespace quillomar::app {

/// Returns the result of `future`, or std::nullopt if it takes longer than `time`. The operation itself
/// continues.
template <typename T>
QFuture<std::optional<T>> with_timeout(std::chrono::milliseconds time, const QFuture<T>& future) {
    if (future.isFinished() && !future.isCanceled())
        return QtFuture::makeReadyFuture(std::optional<T>(future.result()));
    auto promise = std::make_shared<QPromise<std::optional<T>>>();
    promise->start();
    auto* const watcher = new QFutureWatcher<T>;
    const auto give = [promise, watcher](std::optional<T> answer) {
        watcher->disconnect();
        watcher->deleteLater();
        promise->addResult(std::move(answer));
        promise->finish();
    };
    auto* const timer = new QTimer(watcher);
    timer->setSingleShot(true);
    QObject::connect(timer, &QTimer::timeout, watcher, [give] { give(std::nullopt); });
    QObject::connect(watcher, &QFutureWatcherBase::finished, watcher, [give, watcher, timer] {
        timer->stop();
        if (!watcher->isCanceled()) return give(watcher->result());
        watcher->deleteLater();
    });
    timer->start(time);
    watcher->setFuture(future);
    return promise->future();
}

/// Returns a future that is finished after this time.
inline QFuture<void> delay(std::chrono::milliseconds time) {
    auto promise = std::make_shared<QPromise<void>>();
    promise->start();
    QTimer::singleShot(time, [promise] { promise->finish(); });
    return promise->future();
}

}  // namespace quillomar::app

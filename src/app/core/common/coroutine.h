#pragma once

#include <QFuture>
#include <QFutureWatcher>
#include <QPromise>
#include <coroutine>

/// Asynchronous functions return a QFuture. If they are members of a QObject, they can be coroutines, which
/// wait for other futures with co_await.
///
/// A coroutine starts immediately and resumes on its object's thread. It is destroyed while it waits if its
/// object is destroyed or the future is cancelled. An exception that leaves it ends the process.
namespace quillomar::app::coroutine {

template <typename T>
struct Awaited {
    QObject* object;
    QFuture<T> future;

    bool await_ready() const { return future.isFinished() && !future.isCanceled(); }
    void await_suspend(std::coroutine_handle<> waiting) {
        auto* const watcher = new QFutureWatcher<T>(object);
        const auto end = QObject::connect(watcher, &QObject::destroyed, [waiting] { waiting.destroy(); });
        QObject::connect(watcher, &QFutureWatcherBase::finished, [watcher, waiting, end]() noexcept {
            watcher->waitForFinished();  // throws if the operation has thrown
            watcher->setParent(nullptr);
            watcher->deleteLater();
            if (!watcher->isCanceled() && QObject::disconnect(end)) waiting.resume();
        });
        watcher->setFuture(future);
    }
    T await_resume() const {
        if constexpr (!std::is_void_v<T>) return future.result();
    }
};

template <typename T>
struct Answer {
    QPromise<T> promise;
    void return_value(T value) {
        promise.addResult(std::move(value));
        promise.finish();
    }
};
template <>
struct Answer<void> {
    QPromise<void> promise;
    void return_void() { promise.finish(); }
};

template <typename T>
struct Promise : Answer<T> {
    const QObject* object;

    // A parameter of type QObject& doesn't work: g++ 12 wouldn't find the constructor.
    template <typename Object, typename... Arguments>
    explicit Promise(Object& owner, Arguments&...) : object(&static_cast<const QObject&>(owner)) {
        this->promise.start();
    }
    QFuture<T> get_return_object() { return this->promise.future(); }
    std::suspend_never initial_suspend() noexcept { return {}; }
    std::suspend_never final_suspend() noexcept { return {}; }
    void unhandled_exception() noexcept { std::terminate(); }
    template <typename Other>
    Awaited<Other> await_transform(QFuture<Other> future) {
        return {const_cast<QObject*>(object), std::move(future)};
    }
};

}  // namespace quillomar::app::coroutine

template <typename T, typename Object, typename... Arguments>
struct std::coroutine_traits<QFuture<T>, Object, Arguments...> {
    static_assert(std::is_base_of_v<QObject, std::remove_cvref_t<Object>>,
                  "only members of a QObject can be coroutines");
    static_assert((!std::is_reference_v<Arguments> && ...),
                  "a reference may dangle after a co_await: pass the argument by value");
    using promise_type = quillomar::app::coroutine::Promise<T>;
};

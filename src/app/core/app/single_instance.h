#pragma once

#include <QObject>
#include <QSocketNotifier>
#include <filesystem>
#include <memory>

#include "base/file_lock.h"

namespace quillomar::app {

/// Ensures that only one instance of the app runs per data folder. The running instance holds a lock in that
/// folder. A second instance asks the first one to come to the foreground, and exits.
class SingleInstance : public QObject {
    Q_OBJECT
 public:
    enum class Result {
        First,       ///< no other instance is running
        HandedOver,  ///< the other instance has come to the foreground
        Unanswered,  ///< the other instance doesn't answer
    };

    /// Takes the lock, or contacts the instance that holds it. Blocks for up to two seconds until it answers,
    /// and for up to four seconds if it is shutting down.
    Result take(const std::filesystem::path& folder);
    /// Call when the app starts to shut down. An instance that is started now waits until this one has
    /// exited.
    void begin_shutdown() { ending_ = true; }

 Q_SIGNALS:
    /// Emitted when the user has started the app again.
    void activation_requested();

 private:
    void listen_for_callers(const std::filesystem::path& folder);
    void answer_callers();

    std::optional<base::FileLock> lock_;
    base::FileDescriptor listening_;
    std::unique_ptr<QSocketNotifier> callers_;
    bool ending_ = false;
};

}  // namespace quillomar::app

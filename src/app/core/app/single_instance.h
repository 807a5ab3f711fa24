#pragma once

#include <QObject>
#include <QSocketNotifier>
#include <filesystem>
#include <memory>

#include "base/file_lock.h"

namespace quillomar::app {

/// One app runs for each folder of a user's, which holds a lock there. Another one that is started asks it to
/// come forward, and ends.
class SingleInstance : public QObject {
    Q_OBJECT
 public:
    enum class Place {
        Mine,        ///< nobody else runs
        HandedOver,  ///< the other one has come forward
        Unanswered,  ///< the other one says nothing
    };

    /// Waits two seconds for the other one's word, and for the end of one that ends.
    Place take(const std::filesystem::path& folder);
    /// The app is about to end: one that is started now takes its place as soon as it has.
    void let_go() { ending_ = true; }

 Q_SIGNALS:
    /// Somebody has started the app once more.
    void wanted();

 private:
    void listen_for_callers();
    void answer_callers();

    std::optional<base::FileLock> lock_;
    base::FileDescriptor listening_;
    std::unique_ptr<QSocketNotifier> callers_;
    bool ending_ = false;
};

}  // namespace quillomar::app

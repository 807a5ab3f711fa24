#pragma once

#include <QObject>
#include <filesystem>
#include <memory>

#include "base/file_descriptor.h"

class QSocketNotifier;

namespace quillomar::app {

/// One app runs for each home folder. Another one that is started asks it to come forward, and ends.
class SingleInstance : public QObject {
    Q_OBJECT
 public:
    enum class Place {
        Mine,        ///< nobody else runs
        HandedOver,  ///< the other one has come forward
        Unanswered,  ///< the other one says nothing
    };

    /// Waits for the other one's word for at most two seconds.
    Place take(const std::filesystem::path& home);

 Q_SIGNALS:
    /// Somebody has started the app once more.
    void wanted();

 private:
    void answer_callers();

    base::FileDescriptor listening_;
};

}  // namespace quillomar::app

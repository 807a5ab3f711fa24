#pragma once

#include <QFuture>
#include <QObject>
#include <optional>
#include <string>

#include "app/core/common/library.h"

namespace quillomar::app {

struct ControllerHardwareCheck {
    bool available = false;
    std::string reason;  ///< a code for controller_hardware_reason_text()
    std::string detail;
};

/// Finds out whether this computer can store a controller key. The client library is called only once; the
/// result doesn't change until the app is restarted.
class ControllerCapabilityStore : public QObject {
    Q_OBJECT
 public:
    explicit ControllerCapabilityStore(Library& library) : library_(library) {}

    QFuture<ControllerHardwareCheck> controller_hardware_status_cached();
    /// Returns std::nullopt until the library has answered.
    const std::optional<ControllerHardwareCheck>& check() const { return check_; }

 Q_SIGNALS:
    void changed();

 private:
    QFuture<ControllerHardwareCheck> query();

    Library& library_;
    std::optional<ControllerHardwareCheck> check_;
    std::optional<QFuture<ControllerHardwareCheck>> query_;
};

}  // namespace quillomar::app

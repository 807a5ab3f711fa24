#pragma once

#include <QFuture>
#include <QWidget>
#include <filesystem>
#include <vector>

#include "app/core/common/navigator.h"

namespace quillomar::app {

/// Saves a screenshot of the whole window in the folder of the logs. Returns std::nullopt if it can't be
/// saved.
std::optional<std::filesystem::path> capture_diagnostics_screenshot(QWidget* window);

/// Saves a screenshot and the logs in a folder that the user selects, and then opens that folder.
class ProblemReport : public QObject {
    Q_OBJECT
 public:
    ProblemReport(QWidget* view, Navigator& navigator);

    QFuture<void> share_problem_report();

 private:
    QWidget* const view_;
    Navigator& navigator_;
};

}  // namespace quillomar::app

#pragma once

#include <QFuture>
#include <QWidget>
#include <filesystem>
#include <vector>

#include "app/core/common/stage.h"

namespace quillomar::app {

/// A picture of the whole window, among the logs. Nothing when it can't be written.
std::optional<std::filesystem::path> capture_diagnostics_screenshot(QWidget* window);

/// Hands a problem over: the picture and the logs, in a folder that the person chooses and then sees.
class ProblemReport : public QObject {
    Q_OBJECT
 public:
    ProblemReport(QWidget* view, Stage& stage);

    QFuture<void> share_problem_report();

 private:
    QWidget* const view_;
    Stage& stage_;
};

}  // namespace quillomar::app

#pragma once

#include <QWidget>
#include <array>

#include "app/core/files/pull_queue.h"

namespace quillomar::app {

class Label;

/// Shows the newest downloads. Failed ones stay visible.
class PullQueueView : public QWidget {
    Q_OBJECT
 public:
    explicit PullQueueView(PullQueue& queue);

 private:
    class Row;
    void refresh();

    static constexpr std::size_t kRows = 4;
    PullQueue& queue_;
    Label* const failures_;
    std::array<Row*, kRows> rows_;
};

}  // namespace quillomar::app

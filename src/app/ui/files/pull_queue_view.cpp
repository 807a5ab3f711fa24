#include "app/ui/files/pull_queue_view.h"

#include <QPainter>
#include <QTime>
#include <ranges>

#include "app/core/common/common_texts.h"
#include "app/core/files/file_texts.h"
#include "app/ui/controls/common_widgets.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/spinner.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

using State = bridge::FileTransferStateDto;

constexpr Text kQueue{u"Transfers", u"传输队列", u"傳輸佇列"};
constexpr Text kCancelling{u"Cancelling…", u"取消中...", u"取消中…"};
constexpr Text kCompleted{u"Done · %1", u"完成 · %1", u"完成 · %1"};
constexpr Text kCancelled{u"Cancelled", u"已取消", u"已取消"};
constexpr Text kInterrupted{u"Continues after reconnecting", u"重新连接后继续", u"重新連線後繼續"};
constexpr Text kProgress{u"%1 / %2 · %3/s"};
constexpr Text kFailures{u"%1 failed", u"%1 个失败", u"%1 個失敗"};

LocalizedText status_text(const FileTransferRow& transfer) {
    const bridge::FileTransferStatus& status = transfer.status;
    const QString done = format_file_size(status.bytes_done);
    switch (status.state) {
        case State::Cancelling: return kCancelling;
        case State::Completed: return {kCompleted, {done}};
        case State::Failed: return file_error_text(status.error);
        case State::Cancelled: return kCancelled;
        case State::Queued:
        case State::Running: break;
    }
    return {kProgress,
            {done, format_file_size(status.total_bytes),
             format_file_size(std::llround(transfer.bytes_per_second))}};
}

/// A thin progress bar. Without a value, it shows an animation.
class ProgressBar : public QWidget {
 public:
    ProgressBar() : spinner_(this) { setFixedHeight(4); }

    void set_value(std::optional<double> value) {
        value_ = value;
        spinner_.set_spinning(!value);
        update();
    }

 protected:
    void paintEvent(QPaintEvent*) override {
        constexpr int kPassMs = 1200;
        const AppPalette& theme = app_palette();
        const double passed = QTime::currentTime().msecsSinceStartOfDay() % kPassMs / double{kPassMs};
        const double from = value_ ? 0 : passed * 1.3 - 0.3, to = value_ ? *value_ : from + 0.3;
        QPainter painter(this);
        draw_box(painter, rect(), 2, theme.track_fill);
        draw_box(painter, QRectF(from * width(), 0, (to - from) * width(), height()), 2, theme.accent);
    }

 private:
    std::optional<double> value_;
    SpinnerAnimation spinner_;
};

std::optional<double> progress(const bridge::FileTransferStatus& status) {
    const std::int64_t total = status.total_bytes > 0 ? status.total_bytes : status.bytes_done;
    if (total > 0)
        return std::clamp(static_cast<double>(status.bytes_done) / static_cast<double>(total), 0.0, 1.0);
    // The progress of an empty file is unknown until its transfer has ended.
    if (status.state == State::Completed) return 1;
    if (status.state == State::Failed || status.state == State::Cancelled) return 0;
    return std::nullopt;
}

}  // namespace

class PullQueueView::Row : public QWidget {
 public:
    Row(PullQueue& queue, std::size_t index)
        : name_(new Label("", {}, kStrong)),
          status_(new Label("", {}, kSmall, &AppPalette::label_secondary)),
          bar_(new ProgressBar),
          cancel_(new ActionChip("", "x-lg", kCancel)) {
        name_->setObjectName(QString("pull-name-%1").arg(index));
        status_->setObjectName(QString("pull-status-%1").arg(index));
        cancel_->setObjectName(QString("pull-cancel-%1").arg(index));
        name_->set_lines(2);
        setLayout(row({stretched(column({row({stretched(name_), 12, status_}), 4, bar_})), 12, cancel_}));
        connect(cancel_, &ActionChip::clicked, &queue,
                [this, &queue] { queue.cancel_transfer(transfer_id_); });
    }

    void show_transfer(const FileTransferRow& transfer, bool interrupted) {
        const State state = transfer.status.state;
        transfer_id_ = transfer.status.transfer_id;
        name_->set_text(LocalizedText(transfer.name));
        cancel_->setAccessibleDescription(transfer.name);
        status_->set_text(interrupted ? LocalizedText(kInterrupted) : status_text(transfer));
        bar_->set_value(progress(transfer.status));
        cancel_->setEnabled(interrupted || state == State::Queued || state == State::Running);
    }

 private:
    std::int64_t transfer_id_ = 0;
    Label *const name_, *const status_;
    ProgressBar* const bar_;
    ActionChip* const cancel_;
};

PullQueueView::PullQueueView(PullQueue& queue)
    : queue_(queue), failures_(new Label("pull-failures", {}, kSmall, &AppPalette::danger)) {
    QVBoxLayout* const list = column({row({new Label(kQueue, kStrong), 10, stretched(failures_)})});
    for (std::size_t i = 0; i < kRows; ++i) {
        rows_[i] = new Row(queue, i);
        add(*list, {8, rows_[i]});
    }
    setLayout(list);
    connect(&queue, &PullQueue::changed, this, &PullQueueView::refresh);
    refresh();
}

void PullQueueView::refresh() {
    const auto& transfers = queue_.transfers();
    const auto has_failed = [this](const FileTransferRow& each) {
        return each.status.state == State::Failed && !queue_.is_interrupted(each);
    };
    const auto is_in_progress = [this](const FileTransferRow& each) {
        return each.status.state == State::Running || each.status.state == State::Cancelling ||
               queue_.is_interrupted(each);
    };
    const auto is_waiting_or_over = [&](const FileTransferRow& each) {
        return !has_failed(each) && !is_in_progress(each);
    };
    const auto failures = static_cast<std::size_t>(std::ranges::count_if(transfers, has_failed));
    setVisible(!transfers.empty());
    failures_->set_text({kFailures, {QString::number(failures)}});
    failures_->setVisible(failures > 0);

    // Failed transfers take precedence, but at least one row is reserved for the others. Of these, the oldest
    // ones in progress are shown first, because the newest ones start last and wouldn't show any progress.
    std::vector<const FileTransferRow*> shown;
    const auto show = [&](const auto& list, const auto& is_wanted, std::size_t max_rows) {
        for (const FileTransferRow& transfer : list) {
            if (shown.size() >= max_rows) return;
            if (is_wanted(transfer)) shown.push_back(&transfer);
        }
    };
    const std::size_t others = transfers.size() - failures;
    const auto newest_first = std::views::reverse(transfers);
    show(newest_first, has_failed, others > 0 ? kRows - 1 : kRows);
    show(transfers, is_in_progress, kRows);
    show(newest_first, is_waiting_or_over, kRows);
    std::ranges::sort(shown, std::greater());  // newest first
    const std::size_t used_rows = shown.size();
    for (std::size_t i = 0; i < used_rows; ++i)
        rows_[i]->show_transfer(*shown[i], queue_.is_interrupted(*shown[i]));
    for (std::size_t i = 0; i < kRows; ++i) rows_[i]->setVisible(i < used_rows);
}

}  // namespace quillomar::app

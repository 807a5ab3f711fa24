#include "app/core/common/navigator.h"

#include <QTimer>
#include <algorithm>

#include "app/core/common/common_texts.h"

namespace quillomar::app {

void Navigator::show(Page page) {
    const auto open = std::ranges::find(pages_, page);
    if (page <= Page::Home) {
        pages_ = {page};
    } else if (open != pages_.end()) {
        pages_.erase(open + 1, pages_.end());
    } else {
        pages_.push_back(page);
    }
    Q_EMIT changed();
}

void Navigator::leave(Page page) {
    const auto open = std::ranges::find(pages_, page);
    if (open == pages_.end() || open == pages_.begin()) return;
    pages_.erase(open, pages_.end());
    Q_EMIT changed();
}

QFuture<bool> Navigator::ask(Question question) {
    PendingQuestion& entry = pending_.emplace_back(PendingQuestion{std::move(question), {}});
    entry.promise.start();
    auto answer = entry.promise.future();
    if (pending_.size() == 1) show_question();
    return answer;
}

void Navigator::show_question() {
    if (!pending_.empty()) pending_.front().shown.start();
    Q_EMIT changed();
}

bool Navigator::ignores_clicks() const {
    return !pending_.empty() &&
           pending_.front().shown.elapsed() < pending_.front().question.ignore_clicks_for.count();
}

void Navigator::answer(bool yes) {
    if (pending_.empty() || (yes && ignores_clicks())) return;
    PendingQuestion answered = std::move(pending_.front());
    pending_.pop_front();
    show_question();  // before the answer, which may ask the next one
    answered.promise.addResult(yes);
    answered.promise.finish();
}

void Navigator::show_notice(Notice notice) {
    QTimer::singleShot(notice.time, this, [this, shown = ++notices_] {
        if (shown == notices_) dismiss_notice();
    });
    notice_ = std::move(notice);
    Q_EMIT changed();
}

void Navigator::show_error(LocalizedText text, QString details) {
    show_notice({.text = std::move(text),
                 .time = std::chrono::seconds(10),
                 .action = kDetails,
                 .run = [this, details = std::move(details)] { ask({.details = details}); }});
}

void Navigator::dismiss_notice() {
    if (!notice_) return;
    notice_.reset();
    Q_EMIT changed();
}

}  // namespace quillomar::app

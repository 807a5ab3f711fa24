#include "app/core/common/stage.h"

#include <QTimer>
#include <algorithm>

#include "app/core/common/common_texts.h"

namespace quillomar::app {

void Stage::show(Page page) {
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

void Stage::leave(Page page) {
    const auto open = std::ranges::find(pages_, page);
    if (open == pages_.end() || open == pages_.begin()) return;
    pages_.erase(open, pages_.end());
    Q_EMIT changed();
}

QFuture<bool> Stage::ask(Question question) {
    Asked& asked = asked_.emplace_back(Asked{std::move(question), {}});
    asked.promise.start();
    auto answer = asked.promise.future();
    if (asked_.size() == 1) show_question();
    return answer;
}

void Stage::show_question() {
    if (!asked_.empty()) asked_.front().shown.start();
    Q_EMIT changed();
}

bool Stage::is_deaf() const {
    return !asked_.empty() && asked_.front().shown.elapsed() < asked_.front().question.deaf_for.count();
}

void Stage::answer(bool yes) {
    if (asked_.empty() || (yes && is_deaf())) return;
    Asked answered = std::move(asked_.front());
    asked_.pop_front();
    show_question();  // before the answer, which may ask the next one
    answered.promise.addResult(yes);
    answered.promise.finish();
}

void Stage::tell(Notice notice) {
    QTimer::singleShot(notice.time, this, [this, shown = ++notices_] {
        if (shown == notices_) dismiss_notice();
    });
    notice_ = std::move(notice);
    Q_EMIT changed();
}

void Stage::tell_failure(Words text, QString details) {
    tell({.text = std::move(text),
          .time = std::chrono::seconds(10),
          .action = kDetails,
          .run = [this, details = std::move(details)] { ask({.details = details}); }});
}

void Stage::dismiss_notice() {
    if (!notice_) return;
    notice_.reset();
    Q_EMIT changed();
}

}  // namespace quillomar::app

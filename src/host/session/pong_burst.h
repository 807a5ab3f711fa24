#pragma once

#include <deque>
#include <optional>

#include "base/bytes.h"
#include "base/clock.h"

namespace quillomar::host {

/// Answers each ping five times, at intervals of 20 ms, so that at least one answer arrives if the network
/// loses packets for a moment.
class PongBurst {
 public:
    /// Adds a ping. If there are too many, drops an older answer.
    void ping(Bytes payload, Instant now) {
        if (answers_.size() == kMaxQueued) answers_.pop_back();
        answers_.push_front({std::move(payload), now, kCopies});
    }

    /// Returns the payload of the next answer if it is due.
    std::optional<Bytes> next(Instant now) {
        if (answers_.empty() || now < answers_.front().due) return std::nullopt;
        Answer answer = std::move(answers_.front());
        answers_.pop_front();
        Bytes payload = answer.payload;
        if (--answer.copies > 0) {
            answer.due = now + kInterval;
            answers_.push_back(std::move(answer));
        }
        return payload;
    }

    /// Returns the time at which the next answer is due.
    Instant next_due() const { return answers_.empty() ? Instant::max() : answers_.front().due; }

 private:
    static constexpr Duration kInterval = 20ms;
    static constexpr unsigned kCopies = 5;
    static constexpr std::size_t kMaxQueued = 16;

    struct Answer {
        Bytes payload;
        Instant due;
        unsigned copies;
    };
    std::deque<Answer> answers_;  // ordered by `due`
};

}  // namespace quillomar::host

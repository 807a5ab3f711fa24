#pragma once

#include <deque>
#include <optional>

#include "base/bytes.h"
#include "base/clock.h"

namespace quillomar::host {

/// Answers each ping five times, 20 ms apart: at least one answer gets through a bad moment of the network.
class PongBurst {
 public:
    /// Too many pings at once push out older answers.
    void ping(Bytes payload, Instant now) {
        if (answers_.size() == kMostAtOnce) answers_.pop_back();
        answers_.push_front({std::move(payload), now, kCopies});
    }

    /// A payload to send now, if there is one.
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

    /// When next() will have one.
    Instant due() const { return answers_.empty() ? Instant::max() : answers_.front().due; }

 private:
    static constexpr Duration kInterval = 20ms;
    static constexpr unsigned kCopies = 5;
    static constexpr std::size_t kMostAtOnce = 16;

    struct Answer {
        Bytes payload;
        Instant due;
        unsigned copies;
    };
    std::deque<Answer> answers_;  // the first is due first
};

}  // namespace quillomar::host

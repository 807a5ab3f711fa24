#pragma once

#include <deque>
#include <map>

#include "app/core/common/library.h"
#include "client/bridge/calls.h"

namespace quillomar::app::testing {

/// A client library whose answers the test defines, before or after a call. Calls without an answer remain
/// pending, except synchronous ones, which return an empty answer.
class FakeLibrary : public Library {
 public:
    /// Answers the oldest pending call, or else the next one.
    template <typename Call>
    void answer(const typename Call::Answer& answer) {
        give(Call::kNumber, packed(answer));
    }
    template <typename Call>
        requires std::is_void_v<typename Call::Answer>
    void answer() {
        give(Call::kNumber, {0});
    }
    /// Answers all pending and future calls that have no other answer.
    template <typename Call>
    void answer_always(const typename Call::Answer& answer) {
        always_[Call::kNumber] = packed(answer);
        while (!waiting_[Call::kNumber].empty()) give(Call::kNumber, packed(answer));
    }
    /// Makes the oldest pending call, or else the next one, fail with this message.
    template <typename Call>
    void fail_call(std::string_view why) {
        Bytes bytes{1};
        bytes.insert(bytes.end(), why.begin(), why.end());
        give(Call::kNumber, std::move(bytes));
    }

    /// Returns the arguments of all calls so far.
    template <typename Call>
    std::vector<typename Call::Arguments> calls() const {
        std::vector<typename Call::Arguments> all;
        const auto found = asked_.find(Call::kNumber);
        if (found == asked_.end()) return all;
        for (const Bytes& bytes : found->second) {
            base::ByteReader reader(bytes);
            base::unpack(reader, all.emplace_back());
        }
        return all;
    }

 protected:
    void make(std::int32_t function, bool sync, crypto::SecretBuffer arguments,
              AnswerCallback on_answer) override {
        asked_[function].emplace_back(arguments.begin(), arguments.end());
        if (auto& ready = ready_[function]; !ready.empty()) {
            const Bytes answer = std::move(ready.front());
            ready.pop_front();
            on_answer(answer);
        } else if (always_.contains(function)) {
            on_answer(always_[function]);
        } else if (sync) {
            on_answer(empty_answer(function));
        } else {
            waiting_[function].push_back(std::move(on_answer));
        }
    }

 private:
    static Bytes empty_answer(std::int32_t function) {
        Bytes answer{0};
        const auto add = [&]<typename Call>(Call) {
            using Answer = typename Call::Answer;
            if constexpr (Call::kMode == bridge::CallMode::Sync && !std::is_void_v<Answer>) {
                if (Call::kNumber == function) base::pack(answer, Answer{});
            }
        };
#define QUILLOMAR_CALL(number, mode, name, ...) add(call::name());
        QUILLOMAR_CALLS(QUILLOMAR_CALL)
#undef QUILLOMAR_CALL
        return answer;
    }
    template <typename Answer>
    static Bytes packed(const Answer& answer) {
        Bytes bytes{0};
        base::pack(bytes, answer);
        return bytes;
    }
    void give(std::int32_t function, Bytes answer) {
        auto& waiting = waiting_[function];
        if (waiting.empty()) return ready_[function].push_back(std::move(answer));
        const AnswerCallback on_answer = std::move(waiting.front());
        waiting.pop_front();
        on_answer(answer);
    }

    std::map<std::int32_t, std::deque<Bytes>> ready_;
    std::map<std::int32_t, Bytes> always_;
    std::map<std::int32_t, std::deque<AnswerCallback>> waiting_;
    std::map<std::int32_t, std::vector<Bytes>> asked_;
};

}  // namespace quillomar::app::testing

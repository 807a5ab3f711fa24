#pragma once

#include <deque>
#include <map>

#include "app/core/common/library.h"
#include "client/bridge/calls.h"

namespace quillomar::app::testing {

/// A client library that answers what the test says, before or after it is asked. Calls without an answer
/// wait; those that are answered at once give an empty answer then.
class FakeLibrary : public Library {
 public:
    /// The answer of the next such call that has none.
    template <typename Call>
    void answer(const typename Call::Answer& answer) {
        give(Call::kNumber, packed(answer));
    }
    template <typename Call>
    requires std::is_void_v<typename Call::Answer>
    void answer() { give(Call::kNumber, {0}); }
    /// The answer of all further calls that get no other one.
    template <typename Call>
    void answer_always(const typename Call::Answer& answer) {
        always_[Call::kNumber] = packed(answer);
        while (!waiting_[Call::kNumber].empty()) give(Call::kNumber, packed(answer));
    }
    /// The next such call fails with this text.
    template <typename Call>
    void fail_call(std::string_view why) {
        Bytes bytes{1};
        bytes.insert(bytes.end(), why.begin(), why.end());
        give(Call::kNumber, std::move(bytes));
    }

    /// The arguments of all such calls so far.
    template <typename Call>
    std::vector<typename Call::Arguments> asked() const {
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
    void make(std::int32_t function, bool sync, crypto::SecretBuffer arguments, TakeAnswer take) override {
        asked_[function].emplace_back(arguments.begin(), arguments.end());
        if (auto& ready = ready_[function]; !ready.empty()) {
            const Bytes answer = std::move(ready.front());
            ready.pop_front();
            take(answer);
        } else if (always_.contains(function)) {
            take(always_[function]);
        } else if (sync) {
            take(empty_answer(function));
        } else {
            waiting_[function].push_back(std::move(take));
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
        const TakeAnswer take = std::move(waiting.front());
        waiting.pop_front();
        take(answer);
    }

    std::map<std::int32_t, std::deque<Bytes>> ready_;
    std::map<std::int32_t, Bytes> always_;
    std::map<std::int32_t, std::deque<TakeAnswer>> waiting_;
    std::map<std::int32_t, std::vector<Bytes>> asked_;
};

}  // namespace quillomar::app::testing

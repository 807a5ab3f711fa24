#include <atomic>

#include "client/bridge/account_calls.h"
#include "client/bridge/call_errors.h"
#include "client/bridge/call_thread_pool.h"
#include "client/bridge/calls.h"
#include "client/bridge/client_identities.h"
#include "client/bridge/connecting_calls.h"
#include "client/bridge/file_calls.h"
#include "client/bridge/frame_calls.h"
#include "client/bridge/library_calls.h"
#include "client/bridge/relay_status.h"
#include "client/bridge/saved_login_calls.h"
#include "client/bridge/session_control_calls.h"
#include "client/bridge/session_status_calls.h"
#include "client/bridge/trust_calls.h"

/// The exported functions of the shared library. They dispatch each call in the table to the function with
/// the same name.
namespace quillomar::client::bridge {
namespace {

/// An encoded result. It is wiped afterwards because it may contain a key.
using AnswerBytes = crypto::SecretBuffer;

AnswerBytes failed(std::string_view message) {
    AnswerBytes answer{1};
    answer.insert(answer.end(), message.begin(), message.end());
    return answer;
}

template <typename Answer>
AnswerBytes answered(const Answer& answer) {
    AnswerBytes bytes{0};
    base::pack(bytes, answer);
    return bytes;
}

// Convert errors to the types that the results contain.
AccountErrorInfo error_info(AccountErrorInfo error) { return error; }
ConnectErrorInfo error_info(ConnectErrorInfo error) { return error; }
TrustBridgeErrorInfo error_info(TrustBridgeErrorInfo error) { return error; }
AccountErrorInfo error_info(const AccountError& error) { return from_core(error); }

/// Converts the return value of a function to the result record of the call. It can be the record itself, the
/// value of the record's first field, or an error.
template <typename Answer, typename Given>
AnswerBytes answer_with(Given&& given) {
    if constexpr (std::is_same_v<Given, Answer>) {
        return answered(given);
    } else if constexpr (std::is_same_v<typename Given::error_type, CallFailed>) {
        return given ? answered<Answer>(*given) : failed(given.error().message);
    } else {
        Answer answer{};
        if (!given) {
            answer.error = error_info(std::forward<Given>(given).error());
        } else if constexpr (std::is_same_v<typename Given::value_type, Answer>) {
            answer = *std::forward<Given>(given);
        } else if constexpr (!std::is_void_v<typename Given::value_type>) {
            std::get<0>(answer.json_fields()).value = *std::forward<Given>(given);
        }
        return answered(answer);
    }
}

/// A call with decoded arguments. Running it returns the encoded result.
using ReadyCall = std::move_only_function<AnswerBytes()>;

template <typename Call, typename Function>
ReadyCall read_call(ByteView bytes, Function function) {
    typename Call::Arguments arguments;
    base::ByteReader reader(bytes);
    if (!base::unpack(reader, arguments) || !reader.finished()) {
        return [] { return failed(std::string(Call::kName) + ": the arguments can't be read"); };
    }
    return [function, arguments = std::move(arguments)] {
        using Answer = typename Call::Answer;
        if constexpr (std::is_void_v<Answer>) {
            std::apply(function, arguments);
            return AnswerBytes{0};
        } else {
            return answer_with<Answer>(std::apply(function, arguments));
        }
    };
}

struct Entry {
    std::int32_t number;
    CallMode mode;
    ReadyCall (*read)(ByteView arguments);
};
constexpr Entry kEntries[] = {
#define QUILLOMAR_CALL(number, mode, name, ...)                                                            \
    {number, CallMode::mode, [](ByteView bytes) {                                                          \
         return read_call<call::name>(bytes, [](const auto&... arguments) { return name(arguments...); }); \
     }},
    QUILLOMAR_CALLS(QUILLOMAR_CALL)
#undef QUILLOMAR_CALL
};
static_assert(std::ranges::adjacent_find(kEntries, std::greater_equal(), &Entry::number) ==
                  std::end(kEntries),
              "the numbers of the calls must increase");

/// Returns the call with this number, or nullptr if there is none or if its mode is different.
const Entry* find_call(std::int32_t function, bool sync) {
    const Entry* entry = std::ranges::find(kEntries, function, &Entry::number);
    return entry != std::end(kEntries) && (entry->mode == CallMode::Sync) == sync ? entry : nullptr;
}
AnswerBytes no_such_call(std::int32_t function) {
    return failed("there is no such call here: " + std::to_string(function));
}

/// Runs a call. Reports exceptions to its caller, so that they don't affect other calls.
AnswerBytes run(ReadyCall& call) {
    try {
        return call();
    } catch (const std::exception& exception) {
        return failed(exception.what());
    }
}

std::atomic<QuillomarPoster*> poster = nullptr;

void post(std::int64_t port, const AnswerBytes& answer) {
    if (QuillomarPoster* const post_answer = poster) post_answer(port, answer.data(), answer.size());
}

}  // namespace
}  // namespace quillomar::client::bridge

using namespace quillomar::client::bridge;

std::int32_t quillomar_interface_hash() { return interface_hash(); }

void quillomar_set_poster(QuillomarPoster* post) { poster = post; }

void quillomar_call(std::int32_t function, std::int64_t port, const std::uint8_t* arguments,
                    std::size_t length) {
    const Entry* const entry = find_call(function, false);
    if (!entry) return post(port, no_such_call(function));
    auto work = [port, call = entry->read({arguments, length})]() mutable { post(port, run(call)); };
    CallThreadPool& threads = CallThreadPool::instance();
    if (entry->mode == CallMode::Ordered) return threads.run_in_order(std::move(work));
    auto start = [port, &threads, work = std::move(work)]() mutable {
        const auto started = threads.run(std::move(work));
        if (!started) post(port, failed("no thread for this call: " + started.error().message()));
    };
    if (entry->mode == CallMode::AfterOrdered) return threads.run_in_order(std::move(start));
    start();
}

std::uint8_t* quillomar_call_sync(std::int32_t function, const std::uint8_t* arguments, std::size_t length,
                                  std::size_t* answer_length) {
    const Entry* const entry = find_call(function, true);
    AnswerBytes answer;
    if (entry) {
        auto call = entry->read({arguments, length});
        answer = run(call);
    } else {
        answer = no_such_call(function);
    }
    *answer_length = answer.size();
    auto* const copy = new std::uint8_t[answer.size()];
    std::ranges::copy(answer, copy);
    return copy;
}

void quillomar_free(std::uint8_t* answer, std::size_t) { delete[] answer; }

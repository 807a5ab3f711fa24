#pragma once

#include <QFuture>
#include <QPromise>
#include <QString>
#include <expected>
#include <functional>
#include <memory>

#include "base/packed_values.h"
#include "client/video/lent_frame.h"
#include "crypto/secret_buffer.h"

namespace quillomar::client::bridge {
namespace call {}  // namespace call
}  // namespace quillomar::client::bridge

namespace quillomar::app {

namespace bridge = client::bridge;
namespace call = client::bridge::call;

/// Functions with which the client library lends the latest video frame of a session. An older library may
/// lack them.
struct FrameLending {
    decltype(quillomar_frame_acquire)* acquire = nullptr;
    decltype(quillomar_frame_release)* release = nullptr;
};

/// Calls the client library, by the types in its list of calls:
///
///     const auto answer = co_await library_.ask<call::account_refresh>(session);
///     if (answer.error) …
///
/// Every failure is reported in the `error` of the answer, even if the library is missing. Calls whose
/// answers have no such field return a std::expected with an error message. Calls of CallMode::Sync return
/// their answer directly instead of a future.
class Library {
 public:
    virtual ~Library() = default;

    template <typename Call, typename... Given>
    auto ask(Given&&... given);

    /// Returns either both functions or none.
    virtual FrameLending frame_lending() { return {}; }

 protected:
    /// Receives an answer in the library's format: a byte 0 and the packed result, or a byte 1 and an error
    /// message.
    using AnswerCallback = std::function<void(ByteView)>;

    /// Makes a call. `on_answer` receives the answer on any thread, or before this function returns if `sync`
    /// is true.
    virtual void make(std::int32_t function, bool sync, crypto::SecretBuffer arguments,
                      AnswerCallback on_answer) = 0;
};

namespace library_detail {

template <typename Answer>
concept HasErrorField = requires(Answer answer) { answer.error.emplace(); };

template <typename Answer>
std::expected<Answer, QString> unpack_answer(ByteView bytes) {
    if (bytes.empty()) return fail(QStringLiteral("no answer"));
    base::ByteReader reader(bytes.subspan(1));
    if (bytes[0] != 0)
        return fail(QString::fromUtf8(reinterpret_cast<const char*>(bytes.data() + 1),
                                      static_cast<qsizetype>(bytes.size() - 1)));
    if constexpr (std::is_void_v<Answer>) {
        return {};
    } else {
        Answer answer{};
        if (!base::unpack(reader, answer) || !reader.finished())
            return fail(QStringLiteral("the answer can't be read"));
        return answer;
    }
}

/// Converts an answer to what ask() returns: an error becomes the answer's `error`, if it has that field.
template <typename Answer>
auto to_result(std::expected<Answer, QString> answer) {
    if constexpr (HasErrorField<Answer>) {
        if (answer) return *std::move(answer);
        Answer failed{};
        auto& error = failed.error.emplace();
        if constexpr (requires { decltype(error.kind)::ServerError; })
            error.kind = decltype(error.kind)::ServerError;
        error.code = "bridge_call_failed";
        error.message = answer.error().toStdString();
        return failed;
    } else {
        return answer;
    }
}

}  // namespace library_detail

template <typename Call, typename... Given>
auto Library::ask(Given&&... given) {
    using Answer = typename Call::Answer;
    using Result = decltype(library_detail::to_result(library_detail::unpack_answer<Answer>({})));
    const typename Call::Arguments values(std::forward<Given>(given)...);
    crypto::SecretBuffer arguments;
    base::pack(arguments, values);

    if constexpr (Call::kMode == decltype(Call::kMode)::Sync) {
        std::optional<Result> result;
        make(Call::kNumber, true, std::move(arguments), [&](ByteView answer) {
            result = library_detail::to_result(library_detail::unpack_answer<Answer>(answer));
        });
        return *std::move(result);
    } else {
        auto promise = std::make_shared<QPromise<Result>>();
        promise->start();
        make(Call::kNumber, false, std::move(arguments), [promise](ByteView answer) {
            promise->addResult(library_detail::to_result(library_detail::unpack_answer<Answer>(answer)));
            promise->finish();
        });
        return promise->future();
    }
}

}  // namespace quillomar::app

#pragma once

#include <expected>
#include <utility>

namespace quillomar {

/// Returns the error of a std::expected: `return fail(TruncatedPayload{});`
template <typename Error>
auto fail(Error&& error) {
    return std::unexpected<std::decay_t<Error>>(std::forward<Error>(error));
}

/// The result of a function that can fail but returns no value.
template <typename Error>
using Outcome = std::expected<void, Error>;

}  // namespace quillomar

#define QUILLOMAR_JOIN_(a, b) a##b
#define QUILLOMAR_JOIN(a, b) QUILLOMAR_JOIN_(a, b)

/// Declares a variable with the value of an expression, or returns the expression's error to the caller:
/// `TRY(auto frame, Frame::decode(datagram));`
#define TRY(declaration, ...) TRY_(QUILLOMAR_JOIN(try_result_, __LINE__), declaration, __VA_ARGS__)
#define TRY_(result, declaration, ...)                              \
    auto result = (__VA_ARGS__);                                    \
    if (!result) return std::unexpected(std::move(result).error()); \
    declaration = *std::move(result)

/// Like TRY, but for an Outcome, which has no value.
#define TRY_DO(...)                                                 \
    do {                                                            \
        if (auto try_outcome = (__VA_ARGS__); !try_outcome) {       \
            return std::unexpected(std::move(try_outcome).error()); \
        }                                                           \
    } while (false)

#include "client/account/account_error.h"

#include <gtest/gtest.h>

namespace quillomar::client {
namespace {

TEST(AccountError, ErrorCodeTakesPrecedenceOverHttpStatus) {
    struct Case {
        std::uint16_t status;
        std::string body;
        std::string message;
    };
    const Case cases[] = {
        {401, R"({"error":"session_invalidated"})", "session invalidated"},
        {401, "", "token expired"},
        {401, R"({"error":"recovery_ended"})", "server error 401: recovery_ended"},
        {500, R"({"message":"not_found"})", "not found"},
        {500, R"({"error":"x","message":"not_found"})", "server error 500: x"},
        {502, "<html>", "server error 502: Bad Gateway"},
        {599, R"({"error":5})", "server error 599: server_error"},
        {409, R"({"error":"device_already_owned"})", "ownership conflict: device_already_owned"},
        {423, R"({"error":"Not_Found"})", "account locked or disabled"},
        {403, R"({"error":"platform_staff_forbidden"})", "role ceiling exceeded"},
        {403, "{}", "forbidden"},
        {404, "{}", "not found"},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(AccountError::from_reply({.status = c.status, .body = c.body}).message(), c.message)
            << c.body;
    }
}

TEST(AccountError, KeepsCodesThatTheUserInterfaceHandles) {
    struct Case {
        std::uint16_t status;
        std::string service_code;
        std::string code;
    };
    const Case cases[] = {
        {401, "recovery_ended", "recovery_ended"},
        {409, "client_version_unsupported", "client_version_unsupported"},
        {401, "client_version_unsupported", "token_expired"},
        {400, "invalid_code", "invalid_mfa"},
        {400, "unknown", "server_error"},
    };
    for (const Case& c : cases) {
        const std::string body = R"({"error":")" + c.service_code + "\"}";
        EXPECT_EQ(AccountError::from_reply({.status = c.status, .body = body}).code(), c.code) << body;
    }
}

TEST(AccountError, IsPrintable) {
    EXPECT_EQ(base::debug(AccountError{AccountError::Kind::TokenExpired}), "TokenExpired");
    EXPECT_EQ(base::debug(AccountError{AccountError::Kind::NetworkError, "gone"}), R"(NetworkError("gone"))");
    EXPECT_EQ(base::debug(AccountError{AccountError::Kind::ServerError, "x", 500}),
              R"(ServerError(500, "x"))");
}

}  // namespace
}  // namespace quillomar::client

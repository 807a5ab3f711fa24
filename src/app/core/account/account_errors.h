#pragma once

#include <string_view>

/// Classifies the client library's account errors by what they mean for the signed-in user.
namespace quillomar::client::bridge {
struct AccountErrorInfo;
}

namespace quillomar::app {

/// Returns true for codes after which all further requests of the session fail.
bool is_session_ending_code(std::string_view code);
bool is_session_ending_error(const client::bridge::AccountErrorInfo& error);

/// Returns true if the user has to sign in again.
bool is_session_expired_message(std::string_view text);
bool is_session_expired_error(const client::bridge::AccountErrorInfo& error);

/// Returns true if the account service no longer supports this version of the app.
bool is_client_version_unsupported(const client::bridge::AccountErrorInfo& error);

}  // namespace quillomar::app

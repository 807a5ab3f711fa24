#pragma once

#include <string_view>

/// What the client library's account errors mean for whoever is signed in.
namespace quillomar::client::bridge {
struct AccountErrorInfo;
}

namespace quillomar::app {

/// One of the codes after which no further request will succeed.
bool is_session_ending_code(std::string_view code);
bool is_session_ending_error(const client::bridge::AccountErrorInfo& error);

/// The person has to sign in again.
bool is_session_expired_message(std::string_view text);
bool is_session_expired_error(const client::bridge::AccountErrorInfo& error);

/// The account service takes this version of the app no more.
bool is_client_version_unsupported(const client::bridge::AccountErrorInfo& error);

}  // namespace quillomar::app

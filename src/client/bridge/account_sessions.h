#pragma once

#include "client/account/sign_in_records.h"
#include "client/bridge/account_records.h"

/// Converts the signed-in account between the types of the user interface and of the library.
namespace quillomar::client::bridge {

AccountSession from_core(const client::AccountSession& session);
client::AccountSession into_core(const AccountSession& session);

}  // namespace quillomar::client::bridge

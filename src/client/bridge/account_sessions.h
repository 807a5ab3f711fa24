#pragma once

#include "client/account/sign_in_records.h"
#include "client/bridge/account_records.h"

/// The signed-in account, as the user interface holds it and as the library does.
namespace quillomar::client::bridge {

AccountSession from_core(const client::AccountSession& session);
client::AccountSession into_core(const AccountSession& session);

}  // namespace quillomar::client::bridge

#pragma once

#include "service_state.h"

/// The account service's request handlers, by the file that implements them.
namespace quillomar::testing::account {

using Handler = Result(State& state, const Call& call);

// sign_in.cpp
Handler login, verify_totp, enroll_totp, activate_totp, refresh, logout, change_password, me;
// browser_pages.cpp
Handler show_sign_in_page, sign_in_for_program, exchange_browser_code, enrol_in_browser;
// passkeys.cpp
Handler passkey_login_options, passkey_login, passkey_setup_options, set_up_passkey,
    acknowledge_recovery_codes;
// sub_accounts.cpp
Handler sub_accounts, add_sub_account, change_sub_account, disable_sub_account;
// computers.cpp
Handler devices, can_connect, register_device, hosts, host_by_display_id, challenge_host, register_host;
// controllers.cpp
Handler challenge_controller, register_controller, controller_requests, request_controller,
    approve_controller;
// device_grants.cpp
Handler device_grants, challenge_device, request_device_grant, approve_device_grant, reject_device_grant;
// host_documents.cpp
Handler host_presence, trust_snapshot, enrollment_binding;
// update_manifest.cpp
Handler update_manifest;

}  // namespace quillomar::testing::account

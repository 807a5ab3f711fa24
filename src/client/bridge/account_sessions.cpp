#include "client/bridge/account_sessions.h"

#include "client/bridge/account_conversion.h"

namespace quillomar::client::bridge {

AccountSession from_core(const client::AccountSession& session) {
    AccountSession session_info{session.base_url, session.access_token, session.refresh_token};
    if (session.user) session_info.user = from_core<UserProfile>(*session.user);
    return session_info;
}

client::AccountSession into_core(const AccountSession& session) {
    client::AccountSession core_session{session.base_url, session.access_token, session.refresh_token};
    if (session.user) core_session.user = into_core<client::UserProfile>(*session.user);
    return core_session;
}

}  // namespace quillomar::client::bridge

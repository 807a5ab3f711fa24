#include "client/bridge/account_sessions.h"

#include "client/bridge/told_records.h"

namespace quillomar::client::bridge {

AccountSession from_core(const client::AccountSession& session) {
    AccountSession told_session{session.base_url, session.access_token, session.refresh_token};
    if (session.user) told_session.user = told<UserProfile>(*session.user);
    return told_session;
}

client::AccountSession into_core(const AccountSession& session) {
    client::AccountSession held_session{session.base_url, session.access_token, session.refresh_token};
    if (session.user) held_session.user = held<client::UserProfile>(*session.user);
    return held_session;
}

}  // namespace quillomar::client::bridge

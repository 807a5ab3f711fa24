#include "client/bridge/account_conversion.h"

namespace quillomar::client::bridge {

Role from_core(client::Role role) {
    switch (role) {
        case client::Role::Superadmin: return Role::Superadmin;
        case client::Role::Admin: return Role::Admin;
        case client::Role::Operator: return Role::Operator;
        case client::Role::Viewer: return Role::Viewer;
    }
    std::unreachable();
}

client::Role into_core(Role role) {
    switch (role) {
        case Role::Superadmin: return client::Role::Superadmin;
        case Role::Admin: return client::Role::Admin;
        case Role::Operator: return client::Role::Operator;
        case Role::Viewer: return client::Role::Viewer;
    }
    std::unreachable();
}

TotpLoginState from_core(client::TotpLoginState state) {
    switch (state) {
        case client::TotpLoginState::Pending2Fa: return TotpLoginState::Pending2Fa;
        case client::TotpLoginState::Unbound: return TotpLoginState::Unbound;
    }
    std::unreachable();
}

DeviceStatus from_core(client::DeviceStatus status) {
    switch (status) {
        case client::DeviceStatus::Pending: return DeviceStatus::Pending;
        case client::DeviceStatus::Active: return DeviceStatus::Approved;
        case client::DeviceStatus::Disabled: return DeviceStatus::Disabled;
    }
    std::unreachable();
}

}  // namespace quillomar::client::bridge

#pragma once

#include <optional>
#include <string>
#include <string_view>

/// Whether this host belongs to the account. Unless its enrollment is only observed, a host that can't show
/// it admits no controller, whatever the controller shows.
namespace quillomar::host {

enum class TrustBindingMode { Enforce, Observe };
TrustBindingMode trust_binding_mode();

/// Why no controller at all may be admitted now: a code such as "enrollment_binding_missing".
std::optional<std::string_view> enrollment_refusal();

std::optional<std::string> host_account_id();
std::optional<std::string> host_account_number();

}  // namespace quillomar::host

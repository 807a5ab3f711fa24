#pragma once

#include <variant>

#include "base/debug_form.h"

namespace quillomar::host {

namespace hub_subscribe_error {
/// The capture's broadcast hub serves as many subscribers as it may.
struct AtCap {
    std::size_t max;
    DEBUG_FIELDS(AtCap, max)
};
}  // namespace hub_subscribe_error

using HubSubscribeError = std::variant<hub_subscribe_error::AtCap>;

}  // namespace quillomar::host

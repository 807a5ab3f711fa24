#include "client/connect/roads.h"

namespace quillomar::client {

bool may_try_another_road(const Approach& approach, const transport::ConnectError& error) {
    return !approach.password_shown &&
           !std::holds_alternative<transport::connect_error::CustodySignFailed>(error);
}

}  // namespace quillomar::client

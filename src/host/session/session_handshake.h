#pragma once

#include <expected>
#include <string>

#include "host/link/session_link.h"
#include "host/session/plain_link.h"
#include "host/session/session_start.h"
#include "protocol/control/host_info.h"
#include "protocol/control/video_options.h"

namespace quillomar::host {

/// A controller that was let in.
struct AdmittedSession {
    SessionLink link;
    HostAuthAnswer last_answer;
    transport::DeviceIdentity host;
    AdmissionTicket ticket;  ///< the session lasts no longer than its claim to the host
    AdmissionIdentity controller;
    std::optional<protocol::HostInfoRequestBody> abilities = {};   ///< once the controller has told its own
    std::optional<protocol::VideoOptionsBody> first_options = {};  ///< asked for before there was any video

    /// Tells the controller what this host is, and keeps what the request says of the controller. `label`
    /// names the occasion in the log.
    void answer_host_info_request(protocol::Frame& request, std::string_view label);
};

/// Receives the ClientHello and goes on until the controller is admitted, by its key or by a password. The
/// error is a text for the log; where the controller ought to know, it was told. Calls `expect_session` when
/// the ClientHello is a trusted controller's: others get nothing of the host before they are let in.
std::expected<AdmittedSession, std::string> admit_controller(HostSocket& listener,
                                                             const SessionStartContext& context,
                                                             const std::function<void()>& expect_session);

/// Answers a password that comes from a controller which is in already: by its key, or by this very password
/// and the first answer got lost. False when the frame isn't the controller's.
std::expected<bool, std::string> confirm_password(SessionLink& link, protocol::Frame& frame);

}  // namespace quillomar::host

#pragma once

#include <expected>
#include <string>

#include "host/link/session_link.h"
#include "host/session/session_start.h"
#include "host/session/unencrypted_link.h"
#include "protocol/control/host_info.h"
#include "protocol/control/video_options.h"

namespace quillomar::host {

/// An admitted controller and the connection to it.
struct AdmittedSession {
    SessionLink link;
    HostAuthAnswer last_answer;
    transport::DeviceIdentity host;
    AdmissionTicket ticket;  ///< the session must end when the ticket is no longer current
    AdmissionIdentity controller;
    std::optional<protocol::HostInfoRequestBody> abilities = {};   ///< set once the controller has sent them
    std::optional<protocol::VideoOptionsBody> first_options = {};  ///< received before the video has started

    /// Sends information about this host to the controller, and stores what the request contains about the
    /// controller. `label` describes the occasion in the log.
    void answer_host_info_request(ByteView request, std::string_view label);
};

/// Receives the ClientHello, and continues until the controller is admitted by its key or a password. Calls
/// `expect_session` if the ClientHello is signed with a trusted key, so that the session can be prepared; no
/// resources are spent on other controllers. Errors are messages for the log; the controller has already been
/// notified if necessary.
std::expected<AdmittedSession, std::string> admit_controller(HostSocket& listener,
                                                             const SessionStartContext& context,
                                                             const std::function<void()>& expect_session);

/// Answers a password from a controller that is already admitted: either it has a trusted key, or it has
/// missed the first answer. Returns false if the frame isn't from the controller.
std::expected<bool, std::string> answer_repeated_password(SessionLink& link, protocol::Frame& frame);

}  // namespace quillomar::host

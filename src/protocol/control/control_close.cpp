#include "protocol/control/control_close.h"

namespace quillomar::protocol {

std::string_view capture_unavailable_name(CaptureUnavailableKind kind) {
    switch (kind) {
        case CaptureUnavailableKind::SecureDesktop: return "secure_desktop";
        case CaptureUnavailableKind::DesktopInaccessible: return "desktop_inaccessible";
        case CaptureUnavailableKind::PermissionDenied: return "permission_denied";
        case CaptureUnavailableKind::Unspecified: break;
    }
    return "unspecified";
}

CaptureUnavailableKind ControlCloseBody::capture_unavailable_kind() const {
    return base::enumerator<CaptureUnavailableKind>(detail.value_or(0))
        .value_or(CaptureUnavailableKind::Unspecified);
}

ControlCloseBody ControlCloseBody::decode(ByteView payload) {
    base::ByteReader reader(payload);
    ControlCloseBody body;
    if (reader.remaining() >= 2) body.code = reader.u16();
    if (reader.remaining() >= 2) body.detail = reader.u16();
    return body;
}

Bytes ControlCloseBody::encode() const {
    Bytes out;
    base::ByteWriter writer(out);
    writer.u16(code.value_or(kNormal));
    if (detail) writer.u16(*detail);
    return out;
}

}  // namespace quillomar::protocol

#include "protocol/payload_type.h"

#include "base/enumerators.h"
#include "base/result.h"

namespace quillomar::protocol {

std::string_view enumerator_name(PayloadType type) {
    using enum PayloadType;
    switch (type) {
        case ControlHello: return "ControlHello";
        case ControlAck: return "ControlAck";
        case ControlPing: return "ControlPing";
        case ControlClose: return "ControlClose";
        case ControlStats: return "ControlStats";
        case HsClientHello: return "HsClientHello";
        case HsHostHello: return "HsHostHello";
        case HsClientAuth: return "HsClientAuth";
        case HsHostAuth: return "HsHostAuth";
        case HsFinished: return "HsFinished";
        case HsChunk: return "HsChunk";
        case StunMsg: return "StunMsg";
        case TurnMsg: return "TurnMsg";
        case DisplayCapabilityHint: return "DisplayCapabilityHint";
        case DisplayCapabilityAck: return "DisplayCapabilityAck";
        case ControlInputLease: return "ControlInputLease";
        case ControlAudioRoute: return "ControlAudioRoute";
        case AuthPassword: return "AuthPassword";
        case ControlCursorPosition: return "ControlCursorPosition";
        case ControlCursorShape: return "ControlCursorShape";
        case ControlTestDelay: return "ControlTestDelay";
        case ControlVideoOptions: return "ControlVideoOptions";
        case HsHelloRetryCookie: return "HsHelloRetryCookie";
        case ControlCursorShapeChunk: return "ControlCursorShapeChunk";
        case HsCandidateFailed: return "HsCandidateFailed";
        case DisplaySizeChanged: return "DisplaySizeChanged";
        case ControlSetDisplayResolution: return "ControlSetDisplayResolution";
        case ControlSupportedResolutions: return "ControlSupportedResolutions";
        case TcpAttachKeepalive: return "TcpAttachKeepalive";
        case ControlHostInfo: return "ControlHostInfo";
        case ControlHostInfoRequest: return "ControlHostInfoRequest";
        case VideoChunk: return "VideoChunk";
        case VideoRepair: return "VideoRepair";
        case AudioOpus: return "AudioOpus";
        case AudioComfortNoise: return "AudioComfortNoise";
        case InputEvent: return "InputEvent";
        case InputAck: return "InputAck";
        case ClipboardText: return "ClipboardText";
        case FileOpen: return "FileOpen";
        case FileOpenAck: return "FileOpenAck";
        case FileListDir: return "FileListDir";
        case FileListDirResult: return "FileListDirResult";
        case FileReadRequest: return "FileReadRequest";
        case FileWriteOffer: return "FileWriteOffer";
        case FileWriteDecision: return "FileWriteDecision";
        case FileBlock: return "FileBlock";
        case FileBlockAck: return "FileBlockAck";
        case FileDone: return "FileDone";
        case FileCancel: return "FileCancel";
        case FileError: return "FileError";
        case FileDigest: return "FileDigest";
    }
    return {};
}

std::expected<PayloadType, ProtocolError> payload_type_from_u16(std::uint16_t number) {
    if (const auto type = base::enumerator<PayloadType>(number)) return *type;
    return fail(protocol_error::UnknownPayloadType{number});
}

}  // namespace quillomar::protocol

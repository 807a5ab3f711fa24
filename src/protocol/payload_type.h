#pragma once

#include <cstdint>
#include <expected>
#include <string_view>

#include "protocol/error.h"

namespace quillomar::protocol {

/// The types of messages, with their numbers in the protocol. Number 30 is unassigned.
enum class PayloadType : std::uint16_t {
    ControlHello = 0x0001,
    ControlAck = 0x0002,
    ControlPing = 0x0003,
    ControlClose = 0x0004,
    ControlStats = 0x0005,
    HsClientHello = 0x0006,
    HsHostHello = 0x0007,
    HsClientAuth = 0x0008,
    HsHostAuth = 0x0009,
    HsFinished = 0x000A,
    HsChunk = 0x000B,
    StunMsg = 0x000C,
    TurnMsg = 0x000D,
    DisplayCapabilityHint = 0x000E,
    DisplayCapabilityAck = 0x000F,
    ControlInputLease = 0x0010,
    ControlAudioRoute = 0x0011,
    AuthPassword = 0x0012,
    ControlCursorPosition = 0x0013,
    ControlCursorShape = 0x0014,
    ControlTestDelay = 0x0015,
    ControlVideoOptions = 0x0016,
    HsHelloRetryCookie = 0x0017,
    ControlCursorShapeChunk = 0x0018,
    HsCandidateFailed = 0x0019,
    DisplaySizeChanged = 0x001A,
    ControlSetDisplayResolution = 0x001B,
    ControlSupportedResolutions = 0x001C,
    TcpAttachKeepalive = 0x001D,
    ControlHostInfo = 0x001F,
    ControlHostInfoRequest = 0x0020,
    VideoChunk = 0x1001,
    VideoRepair = 0x1002,
    AudioOpus = 0x2001,
    AudioComfortNoise = 0x2002,
    InputEvent = 0x3001,
    InputAck = 0x3002,
    ClipboardText = 0x4001,
    FileOpen = 0x5001,
    FileOpenAck = 0x5002,
    FileListDir = 0x5003,
    FileListDirResult = 0x5004,
    FileReadRequest = 0x5005,
    FileWriteOffer = 0x5006,
    FileWriteDecision = 0x5007,
    FileBlock = 0x5008,
    FileBlockAck = 0x5009,
    FileDone = 0x500A,
    FileCancel = 0x500B,
    FileError = 0x500C,
    FileDigest = 0x500D,
};

/// Returns an empty string if the type is unknown.
std::string_view enumerator_name(PayloadType type);

/// Returns the type with this number, or the error UnknownPayloadType.
std::expected<PayloadType, ProtocolError> payload_type_from_u16(std::uint16_t number);

}  // namespace quillomar::protocol

#pragma once

#include <cstdint>
#include <string>
#include <variant>

#include "base/debug_form.h"

namespace quillomar::protocol {

/// The reasons why a frame or the message in it is invalid.
namespace protocol_error {

struct PacketTooShort {
    std::size_t actual;
    DEBUG_FIELDS(PacketTooShort, actual)
};
struct PacketTooLarge {
    std::size_t actual;
    DEBUG_FIELDS(PacketTooLarge, actual)
};
struct BadMagic {
    std::uint16_t actual;
    DEBUG_FIELDS(BadMagic, actual)
};
struct UnsupportedVersion {
    std::uint8_t actual;
    DEBUG_FIELDS(UnsupportedVersion, actual)
};
struct BadHeaderLen {
    std::size_t actual;
    DEBUG_FIELDS(BadHeaderLen, actual)
};
struct UnknownChannel {
    std::uint8_t channel;
    DEBUG_PAYLOAD(UnknownChannel, channel)
};
struct UnknownPayloadType {
    std::uint16_t number;
    DEBUG_PAYLOAD(UnknownPayloadType, number)
};
struct ExtensionOverflow {
    std::size_t actual;
    DEBUG_FIELDS(ExtensionOverflow, actual)
};
struct TruncatedExtension {
    DEBUG_NAME(TruncatedExtension)
};
struct TruncatedPayload {
    DEBUG_NAME(TruncatedPayload)
};
struct UnknownMandatoryExtension {
    std::uint16_t extension_type;
    DEBUG_FIELDS(UnknownMandatoryExtension, extension_type)
};
struct E2eAuthFailed {
    DEBUG_NAME(E2eAuthFailed)
};
struct E2eReplay {
    DEBUG_NAME(E2eReplay)
};
struct E2ePopCannotDecrypt {
    DEBUG_NAME(E2ePopCannotDecrypt)
};

// Errors of message bodies are messages for the log.
struct Cursor {
    std::string text;
    DEBUG_PAYLOAD(Cursor, text)
};
struct ControlDisplayResolution {
    std::string text;
    DEBUG_PAYLOAD(ControlDisplayResolution, text)
};
struct ControlTestDelay {
    std::string text;
    DEBUG_PAYLOAD(ControlTestDelay, text)
};
struct ControlHostInfo {
    std::string text;
    DEBUG_PAYLOAD(ControlHostInfo, text)
};
struct CodecHint {
    std::string text;
    DEBUG_PAYLOAD(CodecHint, text)
};
struct ControlVideoOptions {
    std::string text;
    DEBUG_PAYLOAD(ControlVideoOptions, text)
};
struct File {
    std::string text;
    DEBUG_PAYLOAD(File, text)
};
struct Video {
    std::string text;
    DEBUG_PAYLOAD(Video, text)
};

}  // namespace protocol_error

using ProtocolError = std::variant<
    protocol_error::PacketTooShort, protocol_error::PacketTooLarge, protocol_error::BadMagic,
    protocol_error::UnsupportedVersion, protocol_error::BadHeaderLen, protocol_error::UnknownChannel,
    protocol_error::UnknownPayloadType, protocol_error::ExtensionOverflow, protocol_error::TruncatedExtension,
    protocol_error::TruncatedPayload, protocol_error::UnknownMandatoryExtension,
    protocol_error::E2eAuthFailed, protocol_error::E2eReplay, protocol_error::E2ePopCannotDecrypt,
    protocol_error::Cursor, protocol_error::ControlDisplayResolution, protocol_error::ControlTestDelay,
    protocol_error::ControlHostInfo, protocol_error::CodecHint, protocol_error::ControlVideoOptions,
    protocol_error::File, protocol_error::Video>;

}  // namespace quillomar::protocol

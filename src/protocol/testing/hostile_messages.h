#pragma once

#include <random>
#include <vector>

#include "base/testing/vectors.h"
#include "protocol/files/file_messages.h"
#include "protocol/frame.h"
#include "protocol/input/input_events.h"
#include "protocol/video/video_repair.h"

namespace quillomar::testing {

/// Creates messages of a malicious peer that has the keys of a session: messages of all types, some of them
/// valid, some slightly corrupted, some random.
class HostileMessages {
 public:
    using PayloadType = protocol::PayloadType;
    using Channel = protocol::Channel;

    static constexpr std::uint64_t kTransferId = 9;  ///< transfer id of all messages about files

    HostileMessages()
        : random_(static_cast<std::mt19937::result_type>(::testing::UnitTest::GetInstance()->random_seed())) {
        for (const char* file :
             {"control.json", "input.json", "video.json", "clipboard.json", "files.json", "audio.json"}) {
            for (const Json& vector : load_vectors(std::string("vectors/") + file)) {
                if (vector.contains("bytes")) remember(vector.at("name"), vector_bytes(vector.at("bytes")));
            }
        }
    }

    protocol::Frame next() {
        const Example& example = any_of(examples_);
        protocol::Frame frame;
        frame.payload_type = one_in(8) ? any_of(examples_).type : example.type;
        frame.channel = one_in(8) ? static_cast<Channel>(below(5)) : channel_of(frame.payload_type);
        if (frame.channel == Channel::Input) frame.stream_id = protocol::Frame::kInputStream;
        if (frame.channel == Channel::File) frame.stream_id = protocol::Frame::kFileStream;
        frame.flags = one_in(4) ? static_cast<std::uint16_t>(below(64) << 1) : 0;
        frame.payload = example.payload;
        if (!one_in(3)) corrupt(frame.payload);
        // A host ends the session if it can't decode these messages, so most of them must have a valid
        // checksum.
        if (frame.payload_type == PayloadType::InputEvent && !one_in(1000)) frame.payload = input_event();
        if (frame.payload_type == PayloadType::VideoRepair && !one_in(4)) frame.payload = repair_request();
        return frame;
    }

    std::uint32_t below(std::uint32_t limit) { return static_cast<std::uint32_t>(random_() % limit); }
    bool one_in(std::uint32_t number) { return below(number) == 0; }
    /// Returns small numbers, large ones, and the limits of types.
    std::uint32_t number() {
        const std::uint32_t edges[] = {0, 1, 0x7FFF, 0xFFFF, 0x10000, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF};
        return one_in(2) ? edges[below(std::size(edges))] : below(2000) << (one_in(2) ? 16 : 0);
    }
    void corrupt(Bytes& bytes) {
        for (std::uint32_t i = below(4); i > 0 && !bytes.empty(); --i) {
            bytes[below(static_cast<std::uint32_t>(bytes.size()))] =
                static_cast<std::uint8_t>(one_in(3) ? 0xFF : random_());
        }
        if (one_in(8)) bytes.resize(below(1200), 0xA5);
    }

 private:
    struct Example {
        PayloadType type;
        Bytes payload;
    };

    template <typename T>
    const T& any_of(const std::vector<T>& values) {
        return values[below(static_cast<std::uint32_t>(values.size()))];
    }

    /// Adds a vector as an example. Vector names begin with the message type, but some use a longer or
    /// shorter form of it.
    void remember(const std::string& name, const Bytes& payload) {
        constexpr std::size_t kTypeNameLength = 9;
        const std::string kind = name.substr(0, std::min(kTypeNameLength, name.find(':')));
        for (std::uint32_t code = 0; code <= 0x500D; ++code) {
            const auto type = protocol::payload_type_from_u16(static_cast<std::uint16_t>(code));
            if (!type || *type == PayloadType::ControlClose) continue;
            if (enumerator_name(*type).substr(0, kTypeNameLength) != kind) continue;
            examples_.push_back({*type, {}});
            // For the file channel, the vectors contain only the part after the prefix.
            const bool body = channel_of(*type) == Channel::File && *type != PayloadType::FileBlock;
            Bytes& whole = examples_.back().payload;
            if (body) protocol::FilePrefix{.transfer_id = kTransferId}.write(whole);
            whole.insert(whole.end(), payload.begin(), payload.end());
        }
    }

    static Channel channel_of(PayloadType type) {
        switch (static_cast<std::uint16_t>(type) >> 12) {
            case 1: return type == PayloadType::VideoRepair ? Channel::Control : Channel::Video;
            case 2: return Channel::Audio;
            case 3: return Channel::Input;
            case 5: return Channel::File;
            default: return Channel::Control;
        }
    }

    Bytes input_event() {
        protocol::InputEventPacket event;
        event.event_id = one_in(2) ? ++event_id_ : (std::uint64_t{one_in(2) ? number() : 0} << 32) + number();
        event.modifiers = static_cast<std::uint16_t>(below(64));
        event.semantic_flags = static_cast<std::uint16_t>(below(16));
        switch (below(5)) {
            case 0: {
                const auto action = static_cast<protocol::KeyEventAction>(1 + below(3));
                const bool text = action == protocol::KeyEventAction::TextCommit;
                event.body = protocol::KeyboardPayload{.hid_usage = one_in(4) ? number() : below(256),
                                                       .logical_codepoint = text ? number() : 0,
                                                       .action = action};
                break;
            }
            case 1:
                event.body =
                    protocol::MousePayload{.action = static_cast<protocol::PointerAction>(1 + below(4)),
                                           .buttons = static_cast<std::uint16_t>(below(256)),
                                           .x = number(),
                                           .y = number()};
                break;
            case 2:
                event.body =
                    protocol::ScrollPayload{.axis = static_cast<protocol::ScrollAxis>(1 + below(3)),
                                            .phase = static_cast<protocol::ScrollPhase>(1 + below(4)),
                                            .delta_x = static_cast<std::int32_t>(number()),
                                            .delta_y = static_cast<std::int32_t>(number()),
                                            .x = number(),
                                            .y = number()};
                break;
            case 3: {
                protocol::TouchPayload touch{.action = static_cast<protocol::TouchAction>(1 + below(4)),
                                             .contacts = {}};
                for (std::uint32_t i = 0; i <= below(20); ++i) {
                    touch.contacts.push_back(
                        {.contact_id = static_cast<std::uint16_t>(below(4)), .x = number(), .y = number()});
                }
                event.body = std::move(touch);
                break;
            }
            default:
                event.body = protocol::PenPayload{
                    .action = static_cast<protocol::PenAction>(1 + below(5)), .x = number(), .y = number()};
        }
        return event.encode().value();
    }

    Bytes repair_request() {
        protocol::VideoRepairNack nack;
        for (std::uint32_t i = 0; i <= below(protocol::VideoRepairNack::kMaxRequests - 1); ++i) {
            nack.requests.push_back({.frame_id = below(400),
                                     .monitor_id = 0,
                                     .offset = one_in(4) ? number() : below(40) * 1271,
                                     .length = static_cast<std::uint16_t>(1 + below(0xFFFF))});
        }
        return nack.encode().value();
    }

    std::mt19937 random_;
    std::vector<Example> examples_;
    std::uint64_t event_id_ = 0;
};

}  // namespace quillomar::testing

#pragma once

#include <array>
#include <cstdint>
#include <expected>
#include <map>
#include <optional>
#include <variant>

#include "base/result.h"
#include "crypto/suite.h"
#include "protocol/frame.h"

namespace quillomar::transport {

namespace session_error {
struct AeadOpenFailed {
    DEBUG_NAME(AeadOpenFailed)
};
struct SequenceBelowFloor {
    std::uint64_t got;
    std::uint64_t floor;
    DEBUG_FIELDS(SequenceBelowFloor, got, floor)
};
struct DuplicateSequence {
    std::uint64_t got;
    DEBUG_FIELDS(DuplicateSequence, got)
};
struct EncryptedFlagMissing {
    DEBUG_NAME(EncryptedFlagMissing)
};
struct EncryptedFlagSetAlready {
    DEBUG_NAME(EncryptedFlagSetAlready)
};
struct UnknownChannel {
    DEBUG_NAME(UnknownChannel)
};
struct DeriveFailed {
    DEBUG_NAME(DeriveFailed)
};
struct DegenerateKexInput {
    DEBUG_NAME(DegenerateKexInput)
};
}  // namespace session_error

using SessionError = std::variant<session_error::AeadOpenFailed, session_error::SequenceBelowFloor,
                                  session_error::DuplicateSequence, session_error::EncryptedFlagMissing,
                                  session_error::EncryptedFlagSetAlready, session_error::UnknownChannel,
                                  session_error::DeriveFailed, session_error::DegenerateKexInput>;

/// Detects repeated frames by their sequence numbers. Remembers the last 64 numbers.
class ReplayWindow {
 public:
    /// Accepts each number from 1 once. Rejects numbers that are 64 or more below the highest one.
    Outcome<SessionError> accept(std::uint64_t seq);

 private:
    std::uint64_t highest_ = 0;
    std::uint64_t seen_ = 0;  // bit d is set if highest_ - d was accepted
};

enum class Direction : std::uint8_t { ControllerToHost = 0, HostToController = 1 };

/// Encrypts and decrypts one direction of a controller's session. The sender encrypts with it, the receiver
/// decrypts.
///
/// Each channel has its own key. The whole header is authenticated; extensions are not. Move-only, because
/// two senders with the same keys would use the same nonces. Not thread-safe.
class ChannelCipher {
 public:
    static std::expected<ChannelCipher, SessionError> derive(const crypto::Hash& transcript,
                                                             const crypto::Secret32& x25519_secret,
                                                             const crypto::Secret32& mlkem_secret,
                                                             Direction direction);
    ChannelCipher(ChannelCipher&&) = default;
    ChannelCipher& operator=(ChannelCipher&&) = default;

    /// Moves one channel into a new cipher, for another thread. Afterwards, only the new cipher can process
    /// frames of this channel.
    ChannelCipher split_off(protocol::Channel channel);

    /// Returns the sequence number for the next frame on a channel, starting at 1. The caller writes it into
    /// the frame before it encrypts the frame.
    std::uint64_t next_send_seq(protocol::Channel channel);

    /// Encrypts the payload in place and appends the tag. Doesn't allocate if the buffer has enough capacity.
    Outcome<SessionError> encrypt_frame(protocol::Frame& frame);
    /// Decrypts the payload in place. After an error, the frame's contents are undefined.
    Outcome<SessionError> decrypt_frame(protocol::Frame& frame);

    /// Returns the number of frames that decrypt_frame() has accepted.
    std::uint64_t accepted_frames() const { return accepted_frames_; }

 private:
    static constexpr std::size_t kChannels = 5;

    explicit ChannelCipher(Direction direction) : direction_(direction) {}
    std::expected<const crypto::Secret32*, SessionError> key_of(const protocol::Frame& frame) const;

    Direction direction_;
    std::array<std::optional<crypto::Secret32>, kChannels> keys_;  ///< empty for a channel that was split off
    std::array<std::uint64_t, kChannels> sent_{};
    std::map<std::pair<protocol::Channel, std::uint8_t>, ReplayWindow> windows_;  // by channel and stream id
    std::uint64_t accepted_frames_ = 0;
};

}  // namespace quillomar::transport

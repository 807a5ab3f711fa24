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

/// Which of the last 64 sequence numbers have come.
class ReplayWindow {
 public:
    /// Takes each number from 1 on once, unless it is 64 or more behind the highest.
    Outcome<SessionError> accept(std::uint64_t seq);

 private:
    std::uint64_t highest_ = 0;
    std::uint64_t seen_ = 0;  // bit d: highest_ - d has come
};

enum class Direction : std::uint8_t { ControllerToHost = 0, HostToController = 1 };

/// The encryption of one direction of a controller's session: one side seals with it, the other opens.
///
/// Each channel has a key of its own. The whole header is authenticated, extensions are not. Not copied,
/// because two senders with the same keys would use the same nonces. Used by one thread at a time.
class ChannelCipher {
 public:
    static std::expected<ChannelCipher, SessionError> derive(const crypto::Hash& transcript,
                                                             const crypto::Secret32& x25519_secret,
                                                             const crypto::Secret32& mlkem_secret,
                                                             Direction direction);
    ChannelCipher(ChannelCipher&&) = default;
    ChannelCipher& operator=(ChannelCipher&&) = default;

    /// Gives one channel to another thread: from now on only the result seals and opens its frames.
    ChannelCipher split_off(protocol::Channel channel);

    /// The number for the next frame on a channel, from 1 on. The caller writes it into the frame before
    /// sealing.
    std::uint64_t next_send_seq(protocol::Channel channel);

    /// Seals in place: the payload grows by the tag, within its buffer's memory when that has room.
    Outcome<SessionError> encrypt_frame(protocol::Frame& frame);
    /// Opens in place. A frame that is refused is of no use any more.
    Outcome<SessionError> decrypt_frame(protocol::Frame& frame);

    /// How many frames decrypt_frame has accepted.
    std::uint64_t accepted_frames() const { return accepted_frames_; }

 private:
    static constexpr std::size_t kChannels = 5;

    explicit ChannelCipher(Direction direction) : direction_(direction) {}
    std::expected<const crypto::Secret32*, SessionError> key_of(const protocol::Frame& frame) const;

    Direction direction_;
    std::array<std::optional<crypto::Secret32>, kChannels> keys_;  ///< none for a channel that was split off
    std::array<std::uint64_t, kChannels> sent_{};
    std::map<std::pair<protocol::Channel, std::uint8_t>, ReplayWindow> windows_;  // by channel and stream id
    std::uint64_t accepted_frames_ = 0;
};

}  // namespace quillomar::transport

#include "transport/channel_cipher.h"

#include <sodium.h>

namespace quillomar::transport {
namespace {

using namespace session_error;
using protocol::Frame;

constexpr std::string_view kChannelLabels[] = {"channel/control", "channel/video", "channel/audio",
                                               "channel/input", "channel/file"};

// Both values are part of the authenticated data, so peers must use the same ones. They never change.
constexpr std::uint8_t kNonceByte = 0;
constexpr std::uint16_t kAssociatedDataVersion = 1;

crypto::Nonce nonce_of(Direction direction, const Frame& frame) {
    crypto::Nonce nonce{static_cast<std::uint8_t>(direction), static_cast<std::uint8_t>(frame.channel),
                        kNonceByte};
    base::put_big_endian(nonce.data() + 4, frame.seq);
    return nonce;
}

/// Returns the frame's header as authenticated data. The frame must have the encrypted flag.
std::array<std::uint8_t, Frame::kHeaderLen + 3> associated_data(const Frame& frame) {
    std::array<std::uint8_t, Frame::kHeaderLen + 3> data;
    frame.write_header(std::span(data).first<Frame::kHeaderLen>(), 0, 0);
    data[Frame::kHeaderLen] = kNonceByte;
    base::put_big_endian(data.data() + Frame::kHeaderLen + 1, kAssociatedDataVersion);
    return data;
}

}  // namespace

Outcome<SessionError> ReplayWindow::accept(std::uint64_t seq) {
    constexpr std::uint64_t kSize = 64;
    if (seq == 0) return fail(SequenceBelowFloor{0, 1});
    if (seq > highest_) {
        const std::uint64_t advance = seq - highest_;
        seen_ = (advance < kSize ? seen_ << advance : 0) | 1;
        highest_ = seq;
        return {};
    }
    const std::uint64_t age = highest_ - seq;
    if (age >= kSize) return fail(SequenceBelowFloor{seq, highest_ - (kSize - 1)});
    if ((seen_ >> age & 1) != 0) return fail(DuplicateSequence{seq});
    seen_ |= std::uint64_t{1} << age;
    return {};
}

std::expected<ChannelCipher, SessionError> ChannelCipher::derive(const crypto::Hash& transcript,
                                                                 const crypto::Secret32& x25519_secret,
                                                                 const crypto::Secret32& mlkem_secret,
                                                                 Direction direction) {
    for (const crypto::Secret32* secret : {&x25519_secret, &mlkem_secret}) {
        if (sodium_is_zero(secret->data(), secret->size())) return fail(DegenerateKexInput{});
    }
    crypto::SecretBytes<64> both;
    std::copy_n(x25519_secret.data(), 32, both.data());
    std::copy_n(mlkem_secret.data(), 32, both.data() + 32);

    const crypto::CryptoSuite& suite = crypto::default_suite();
    auto derived = [&suite](const crypto::Secret32& from, std::string_view label) {
        return suite.hkdf_expand_key(from, bytes_of(label));
    };
    crypto::Secret32 shared = derived(suite.hkdf_extract(transcript, both.view()), "zq-e2e-v1/session");
    crypto::Secret32 own =
        derived(shared, direction == Direction::ControllerToHost ? "zq-e2e-v1/c2h" : "zq-e2e-v1/h2c");
    ChannelCipher session(direction);
    for (std::size_t i = 0; i < kChannels; ++i) session.keys_[i] = derived(own, kChannelLabels[i]);
    return session;
}

ChannelCipher ChannelCipher::split_off(protocol::Channel channel) {
    const auto index = static_cast<std::size_t>(channel);
    ChannelCipher split(direction_);
    std::swap(split.keys_.at(index), keys_.at(index));
    std::swap(split.sent_.at(index), sent_.at(index));
    for (auto window = windows_.begin(); window != windows_.end();) {
        const auto next = std::next(window);
        if (window->first.first == channel) split.windows_.insert(windows_.extract(window));
        window = next;
    }
    return split;
}

std::uint64_t ChannelCipher::next_send_seq(protocol::Channel channel) {
    return ++sent_.at(static_cast<std::size_t>(channel));
}

std::expected<const crypto::Secret32*, SessionError> ChannelCipher::key_of(const Frame& frame) const {
    const auto channel = static_cast<std::size_t>(frame.channel);
    if (channel >= kChannels || !keys_[channel]) return fail(UnknownChannel{});
    return &*keys_[channel];
}

Outcome<SessionError> ChannelCipher::encrypt_frame(Frame& frame) {
    if ((frame.flags & Frame::kFlagEncrypted) != 0) return fail(EncryptedFlagSetAlready{});
    TRY(const crypto::Secret32* key, key_of(frame));
    frame.flags |= Frame::kFlagEncrypted;
    crypto::default_suite().aead_seal_in_place(*key, nonce_of(direction_, frame), associated_data(frame),
                                               frame.payload);
    return {};
}

Outcome<SessionError> ChannelCipher::decrypt_frame(Frame& frame) {
    if ((frame.flags & Frame::kFlagEncrypted) == 0) return fail(EncryptedFlagMissing{});
    TRY(const crypto::Secret32* key, key_of(frame));
    if (!crypto::default_suite().aead_open_in_place(*key, nonce_of(direction_, frame), associated_data(frame),
                                                    frame.payload)) {
        return fail(AeadOpenFailed{});
    }
    // Only authentic frames may move the window, otherwise forged ones could shift it.
    TRY_DO(windows_[{frame.channel, frame.stream_id}].accept(frame.seq));
    frame.flags &= static_cast<std::uint16_t>(~Frame::kFlagEncrypted);
    ++accepted_frames_;
    return {};
}

}  // namespace quillomar::transport

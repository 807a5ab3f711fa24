#include "transport/channel_cipher.h"

#include "protocol/testing/frame_vectors.h"
#include "transport/testing/keys.h"

namespace quillomar::transport {
namespace {

using protocol::Channel;
using protocol::Frame;
using protocol::PayloadType;
using testing::frame_of;
using testing::Json;
using testing::vector_bytes;

ChannelCipher session(Direction direction) {
    crypto::Hash transcript;
    for (std::size_t i = 0; i < transcript.size(); ++i) transcript[i] = static_cast<std::uint8_t>(7 * i + 3);
    return ChannelCipher::derive(transcript, testing::seed(0x31), testing::seed(0x32), direction).value();
}

Frame small_frame(std::uint64_t seq, Channel channel = Channel::Control, std::uint8_t stream_id = 0) {
    Frame frame;
    frame.connection_id = 9;
    frame.seq = seq;
    frame.channel = channel;
    frame.stream_id = stream_id;
    frame.payload = {1, 2, 3};
    return frame;
}

Frame sealed(Frame frame, Direction direction = Direction::ControllerToHost) {
    EXPECT_TRUE(session(direction).encrypt_frame(frame));
    return frame;
}

/// The vectors come in groups: the keys of a direction, then nonce, associated data and datagram of one
/// frame.
TEST(SessionEncryption, MatchesTheTestVectors) {
    Bytes keys, nonce, associated;
    int datagrams = 0;
    for (const Json& vector : testing::load_vectors("vectors/session_encryption.json")) {
        if (vector.contains("error")) continue;
        const std::string name = vector.at("name");
        SCOPED_TRACE(name);
        if (name.starts_with("Keys")) keys = vector_bytes(vector.at("bytes"));
        if (name.starts_with("Nonce")) nonce = vector_bytes(vector.at("bytes"));
        if (name.starts_with("Associated data")) associated = vector_bytes(vector.at("bytes"));
        if (!name.starts_with("Sealed frame")) continue;

        const auto direction = vector.at("fields").at("direction").get<Direction>();
        Frame plain = frame_of(vector.at("fields"));
        Bytes datagram = sealed(plain, direction).encode().value();
        if (vector.contains("bytes")) {
            EXPECT_EQ(base::to_hex(datagram), vector.at("bytes").get<std::string>());
        } else {
            EXPECT_EQ(base::to_hex(crypto::default_suite().transcript_hash(datagram)),
                      vector.at("sha256").get<std::string>());
        }
        ++datagrams;

        Frame received = Frame::decode(datagram).value();
        ASSERT_TRUE(session(direction).decrypt_frame(received));
        EXPECT_EQ(received, plain);

        // The cipher's steps one by one, for every channel.
        ASSERT_EQ(keys.size(), 5 * 32u);
        for (std::uint8_t channel = 0; channel < 5; ++channel) {
            plain.channel = static_cast<Channel>(channel);
            nonce.at(1) = associated.at(32) = channel;
            crypto::Secret32 key(ByteView(keys).subspan(channel * 32).first<32>());
            crypto::Nonce fixed_nonce;
            std::copy_n(nonce.begin(), fixed_nonce.size(), fixed_nonce.begin());
            EXPECT_EQ(sealed(plain, direction).payload,
                      crypto::default_suite().aead_seal(key, fixed_nonce, associated, plain.payload));
        }
    }
    EXPECT_EQ(datagrams, 2);
}

TEST(SessionEncryption, ReplayWindowMatchesTheTestVectors) {
    for (const Json& vector : testing::load_vectors("vectors/session_encryption.json")) {
        const Json& fields = vector.at("fields");
        if (!fields.contains("accepted_before")) continue;
        SCOPED_TRACE(vector.at("name").get<std::string>());
        ChannelCipher receiver = session(Direction::ControllerToHost);
        for (std::uint64_t seq : fields.at("accepted_before")) {
            Frame frame = sealed(small_frame(seq));
            EXPECT_TRUE(receiver.decrypt_frame(frame));
        }
        Frame frame = sealed(small_frame(fields.at("seq")));
        EXPECT_EQ(base::debug(receiver.decrypt_frame(frame).error()), vector.at("error").get<std::string>());
        EXPECT_EQ(receiver.accepted_frames(), fields.at("accepted_before").size());
    }
}

TEST(SessionEncryption, RemembersTheLast64SequenceNumbers) {
    ReplayWindow window;
    EXPECT_TRUE(window.accept(100));
    EXPECT_TRUE(window.accept(37));
    EXPECT_EQ(base::debug(window.accept(36).error()), "SequenceBelowFloor { got: 36, floor: 37 }");
    EXPECT_EQ(base::debug(window.accept(37).error()), "DuplicateSequence { got: 37 }");
    EXPECT_TRUE(window.accept(163));
    EXPECT_EQ(base::debug(window.accept(100).error()), "DuplicateSequence { got: 100 }");
    EXPECT_TRUE(window.accept(227));  // moves the window by 64, so it contains no old numbers
    EXPECT_TRUE(window.accept(164));
    EXPECT_TRUE(window.accept(~std::uint64_t{0}));
}

TEST(SessionEncryption, HasAReplayWindowPerChannelAndStream) {
    ChannelCipher receiver = session(Direction::ControllerToHost);
    for (auto [channel, stream] :
         {std::pair{Channel::Control, 0}, {Channel::Input, 1}, {Channel::Input, 2}}) {
        Frame frame = sealed(small_frame(5, channel, static_cast<std::uint8_t>(stream)));
        Frame again = frame;
        EXPECT_TRUE(receiver.decrypt_frame(frame));
        EXPECT_EQ(base::debug(receiver.decrypt_frame(again).error()), "DuplicateSequence { got: 5 }");
    }
}

TEST(SessionEncryption, AuthenticatesTheHeaderButNotTheExtensions) {
    const Frame genuine = sealed(small_frame(1));
    ChannelCipher receiver = session(Direction::ControllerToHost);
    auto changed = [&](auto change) {
        Frame frame = genuine;
        change(frame);
        auto outcome = receiver.decrypt_frame(frame);
        return outcome ? "accepted" : base::debug(outcome.error());
    };
    EXPECT_EQ(changed([](Frame& f) { f.connection_id ^= 1; }), "AeadOpenFailed");
    EXPECT_EQ(changed([](Frame& f) { f.session_marker ^= 1; }), "AeadOpenFailed");
    EXPECT_EQ(changed([](Frame& f) { f.seq = 2; }), "AeadOpenFailed");
    EXPECT_EQ(changed([](Frame& f) { f.timestamp_us ^= 1; }), "AeadOpenFailed");
    EXPECT_EQ(changed([](Frame& f) { f.channel = Channel::Input; }), "AeadOpenFailed");
    EXPECT_EQ(changed([](Frame& f) { f.stream_id ^= 1; }), "AeadOpenFailed");
    EXPECT_EQ(changed([](Frame& f) { f.flags |= Frame::kFlagKeyframe; }), "AeadOpenFailed");
    EXPECT_EQ(changed([](Frame& f) { f.payload_type = PayloadType::ControlClose; }), "AeadOpenFailed");
    EXPECT_EQ(changed([](Frame& f) { f.aux_b ^= 1; }), "AeadOpenFailed");
    EXPECT_EQ(changed([](Frame& f) { f.payload.resize(15); }), "AeadOpenFailed");
    // Rejected forgeries don't use up the sequence number.
    EXPECT_EQ(changed([](Frame& f) { f.extensions = {{4, {1}}}; }), "accepted");

    Frame to_controller = sealed(small_frame(1), Direction::HostToController);
    EXPECT_EQ(base::debug(receiver.decrypt_frame(to_controller).error()), "AeadOpenFailed");
}

TEST(SessionEncryption, RejectsFramesItCantEncryptOrDecrypt) {
    ChannelCipher own = session(Direction::ControllerToHost);
    Frame frame = small_frame(1);
    EXPECT_EQ(base::debug(own.decrypt_frame(frame).error()), "EncryptedFlagMissing");
    EXPECT_TRUE(own.encrypt_frame(frame));
    EXPECT_EQ(base::debug(own.encrypt_frame(frame).error()), "EncryptedFlagSetAlready");
    frame = small_frame(1, static_cast<Channel>(5));
    EXPECT_EQ(base::debug(own.encrypt_frame(frame).error()), "UnknownChannel");

    for (auto [a, b] : {std::pair{0, 1}, {1, 0}}) {
        auto degenerate =
            ChannelCipher::derive({}, testing::seed(static_cast<std::uint8_t>(a)),
                                  testing::seed(static_cast<std::uint8_t>(b)), Direction::ControllerToHost);
        EXPECT_EQ(base::debug(degenerate.error()), "DegenerateKexInput");
    }
}

/// The stream id isn't part of the nonce, so two streams of a channel must never use the same sequence
/// number.
TEST(SessionEncryption, NumbersTheFramesOfEachChannelFromOne) {
    ChannelCipher sender = session(Direction::ControllerToHost);
    EXPECT_EQ(sender.next_send_seq(Channel::Input), 1u);
    EXPECT_EQ(sender.next_send_seq(Channel::Input), 2u);
    EXPECT_EQ(sender.next_send_seq(Channel::File), 1u);
}

}  // namespace
}  // namespace quillomar::transport

#include <benchmark/benchmark.h>
#include <sodium.h>

#include "transport/channel_cipher.h"

/// Measures the overhead of the session layer over the bare cipher, with full video packets.
namespace quillomar::transport {
namespace {

constexpr std::size_t kPayload = protocol::Frame::kMaxLen - protocol::Frame::kHeaderLen - crypto::kAeadTagLen;

ChannelCipher session() {
    crypto::Secret32 secret;
    secret.data()[0] = 1;
    return ChannelCipher::derive({}, secret, secret, Direction::HostToController).value();
}

protocol::Frame video_frame() {
    protocol::Frame frame;
    frame.channel = protocol::Channel::Video;
    frame.payload_type = protocol::PayloadType::VideoChunk;
    frame.payload.reserve(kPayload + crypto::kAeadTagLen);
    frame.payload.resize(kPayload);
    return frame;
}

void bare_seal(benchmark::State& state) {
    // selects libsodium's fastest implementation
    if (sodium_init() < 0) return state.SkipWithError("can't initialize libsodium");
    std::uint8_t key[32] = {1}, nonce[12] = {}, associated[61] = {},
                 buffer[kPayload + crypto::kAeadTagLen] = {};
    for (auto _ : state) {
        ++nonce[4];
        crypto_aead_chacha20poly1305_ietf_encrypt(buffer, nullptr, buffer, kPayload, associated,
                                                  sizeof associated, nullptr, nonce, key);
        benchmark::DoNotOptimize(buffer);
    }
    state.SetBytesProcessed(state.iterations() * kPayload);
}
BENCHMARK(bare_seal);

void seal_frame(benchmark::State& state) {
    ChannelCipher sender = session();
    protocol::Frame frame = video_frame();
    for (auto _ : state) {
        frame.payload.resize(kPayload);
        frame.flags = 0;
        frame.seq = sender.next_send_seq(frame.channel);
        benchmark::DoNotOptimize(sender.encrypt_frame(frame));
    }
    state.SetBytesProcessed(state.iterations() * kPayload);
}
BENCHMARK(seal_frame);

// Decryption needs fresh frames, so a batch is encrypted in advance. Both benchmarks include the time for
// copying a frame into the working buffer.
constexpr std::size_t kBatch = 1024;

std::vector<protocol::Frame> sealed_frames(ChannelCipher& sender) {
    std::vector<protocol::Frame> frames(kBatch, video_frame());
    for (protocol::Frame& frame : frames) {
        frame.seq = sender.next_send_seq(frame.channel);
        (void)sender.encrypt_frame(frame);
    }
    return frames;
}

void bare_open(benchmark::State& state) {
    if (sodium_init() < 0) return state.SkipWithError("can't initialize libsodium");
    std::uint8_t key[32] = {1}, nonce[12] = {}, associated[61] = {};
    std::vector<Bytes> sealed(kBatch, Bytes(kPayload + crypto::kAeadTagLen));
    for (Bytes& one : sealed) {
        crypto_aead_chacha20poly1305_ietf_encrypt(one.data(), nullptr, one.data(), kPayload, associated,
                                                  sizeof associated, nullptr, nonce, key);
    }
    Bytes buffer;
    std::size_t next = 0;
    for (auto _ : state) {
        buffer = sealed[next++ % kBatch];
        int outcome = crypto_aead_chacha20poly1305_ietf_decrypt(buffer.data(), nullptr, nullptr,
                                                                buffer.data(), buffer.size(), associated,
                                                                sizeof associated, nonce, key);
        if (outcome != 0) state.SkipWithError("decryption failed");
    }
    state.SetBytesProcessed(state.iterations() * kPayload);
}
BENCHMARK(bare_open);

void open_frame(benchmark::State& state) {
    ChannelCipher sender = session();
    const std::vector<protocol::Frame> sealed = sealed_frames(sender);
    protocol::Frame frame;
    ChannelCipher receiver = session();
    std::size_t next = 0;
    for (auto _ : state) {
        if (next == kBatch) {
            state.PauseTiming();
            receiver = session();
            next = 0;
            state.ResumeTiming();
        }
        frame = sealed[next++];
        if (!receiver.decrypt_frame(frame)) state.SkipWithError("decryption failed");
    }
    state.SetBytesProcessed(state.iterations() * kPayload);
}
BENCHMARK(open_frame);

}  // namespace
}  // namespace quillomar::transport

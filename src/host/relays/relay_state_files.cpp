#include "host/relays/relay_state_files.h"

#include <algorithm>

#include "base/environment.h"
#include "base/stored_file.h"
#include "base/strings.h"

namespace quillomar::host {
namespace {

constexpr const char* kEchoFile = "pop_echo_replay.json";
constexpr const char* kRelayTimeFile = "host_relay_time";
constexpr std::size_t kMaxFileLen = 1 << 16;
// The stored nonce is this far ahead of the last one: 10 minutes, because nonces are timestamps.
constexpr std::uint64_t kKeptAheadUs = 600'000'000;

std::string read(const char* name) {
    const auto folder = base::state_folder();
    auto text = folder ? base::read_text_file(*folder / name, kMaxFileLen) : fail(base::IoError::os(ENOENT));
    return std::move(text).value_or("");
}

void write(const char* name, const std::string& text) {
    if (const auto folder = base::state_folder())
        (void)base::store_file_without_sync(*folder / name, bytes_of(text));
}

}  // namespace

PersistentNonce::PersistentNonce(const char* file) : file_(file) {
    const std::uint64_t last = base::parse_u64(base::trim(read(file))).value_or(0);
    const std::uint64_t kept = std::max(last, base::unix_time_us()) + kKeptAheadUs;
    write(file, std::to_string(kept));
    numbers_.set({last, kept});
}

PersistentNonce::~PersistentNonce() { keep(numbers_.get().last); }

std::uint64_t PersistentNonce::next(std::uint64_t now_us) {
    return numbers_.change([&](Numbers& numbers) {
        // The clock keeps the nonces increasing even if the file was lost.
        numbers.last = std::max(numbers.last, now_us) + 1;
        if (numbers.last + kKeptAheadUs / 2 > numbers.kept) keep(numbers.kept = numbers.last + kKeptAheadUs);
        return numbers.last;
    });
}

void PersistentNonce::keep(std::uint64_t nonce) {
    writer_.write([file = file_, nonce] { write(file, std::to_string(nonce)); });
}

std::uint64_t load_last_relay_time() { return base::parse_u64(base::trim(read(kRelayTimeFile))).value_or(0); }
void save_last_relay_time(std::uint64_t unix_us) { write(kRelayTimeFile, std::to_string(unix_us)); }

PopEchoReplayFile load_pop_echo_watermark() {
    return base::read_json<PopEchoReplayFile>(read(kEchoFile)).value_or(PopEchoReplayFile());
}
void save_pop_echo_watermark(const PopEchoReplayFile& watermarks) {
    write(kEchoFile, base::write_json(watermarks));
}

}  // namespace quillomar::host

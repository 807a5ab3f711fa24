#include "host/relays/relay_state_files.h"

#include <algorithm>

#include "base/environment.h"
#include "base/stored_file.h"
#include "base/words.h"

namespace quillomar::host {
namespace {

constexpr const char* kEchoFile = "pop_echo_replay.json";
constexpr std::size_t kMaxFileLen = 1 << 16;

std::string read(const char* name) {
    const auto folder = base::state_folder();
    auto text = folder ? base::read_text_file(*folder / name, kMaxFileLen) : fail(base::IoError::os(ENOENT));
    return std::move(text).value_or("");
}

void write(const char* name, const std::string& text) {
    if (const auto folder = base::state_folder()) (void)base::store_note(*folder / name, bytes_of(text));
}

}  // namespace

KeptNonce::KeptNonce(const char* file)
    : file_(file), last_(base::parse_u64(base::trim(read(file))).value_or(0)) {}

std::uint64_t KeptNonce::next(std::uint64_t now_us) {
    return last_.change([&](std::uint64_t& last) {
        last = std::max(last, now_us) + 1;  // also when the file was lost
        write(file_, std::to_string(last));
        return last;
    });
}

PopEchoReplayFile load_pop_echo_watermark() {
    return base::read_json<PopEchoReplayFile>(read(kEchoFile)).value_or(PopEchoReplayFile());
}
void save_pop_echo_watermark(const PopEchoReplayFile& watermarks) {
    write(kEchoFile, base::write_json(watermarks));
}

}  // namespace quillomar::host

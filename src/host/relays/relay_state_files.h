#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "base/background_writer.h"
#include "base/guarded.h"
#include "base/json_record.h"

/// State of the communication with relays that must survive restarts. Files that can't be read or written are
/// ignored, because losing them has little effect.
namespace quillomar::host {

/// Generates the nonces for one type of message. Relays only accept increasing nonces, so they continue to
/// increase even if the clock is set back or the host restarts. The file contains a value that is ahead of
/// the nonces: a crash skips some, but never repeats any. Thread-safe. Doesn't block on the disk.
class PersistentNonce {
 public:
    static constexpr const char* kRegistrations = "host_reg_nonce";
    static constexpr const char* kAttaches = "host_attach_nonce";

    /// `file` is the name in the state folder.
    explicit PersistentNonce(const char* file);
    /// Saves the last nonce, so that the next start doesn't skip any.
    ~PersistentNonce();
    std::uint64_t next(std::uint64_t now_us);

 private:
    struct Numbers {
        std::uint64_t last;  ///< last nonce
        std::uint64_t kept;  ///< value in the file
    };
    void keep(std::uint64_t nonce);

    const char* const file_;
    base::Guarded<Numbers> numbers_;
    base::BackgroundWriter writer_;
};

/// The timestamp of the last message to a relay, or 0 if the file is missing or damaged.
std::uint64_t load_last_relay_time();
void save_last_relay_time(std::uint64_t unix_us);

/// The last echo that was accepted from a relay. Older ones are rejected as replays.
struct PopEchoReplayWatermark {
    std::uint64_t timestamp_us;
    std::uint64_t nonce;
    JSON_RECORD(PopEchoReplayWatermark, timestamp_us, nonce)
};
/// The content of `pop_echo_replay.json`, by region.
using PopEchoReplayFile = std::map<std::string, PopEchoReplayWatermark>;
PopEchoReplayFile load_pop_echo_watermark();
void save_pop_echo_watermark(const PopEchoReplayFile& watermarks);

}  // namespace quillomar::host

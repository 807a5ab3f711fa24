#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "base/guarded.h"
#include "base/json_record.h"
#include "base/late_writer.h"

/// What the host must remember of its talks with relays, across restarts. Losing it costs little: a file that
/// can't be read or written is passed over.
namespace quillomar::host {

/// The nonces of one kind of message. Relays take only those that grow, also when the clock has been set back
/// since the last start. Any thread may ask, and none waits for the disk: the file is ahead of the nonces, so
/// that a crash skips some and repeats none.
class KeptNonce {
 public:
    static constexpr const char* kRegistrations = "host_reg_nonce";
    static constexpr const char* kAttaches = "host_attach_nonce";

    /// `file`: its name in the state folder.
    explicit KeptNonce(const char* file);
    /// After the nonces that it gave out, the next start goes on where they ended.
    ~KeptNonce();
    std::uint64_t next(std::uint64_t now_us);

 private:
    struct Numbers {
        std::uint64_t last;  ///< given out, or skipped
        std::uint64_t kept;  ///< the file's
    };
    void keep(std::uint64_t nonce);

    const char* const file_;
    base::Guarded<Numbers> numbers_;
    base::LateWriter writer_;
};

/// The timestamp of the last message to a relay, or 0 if the file is missing or damaged.
std::uint64_t load_last_relay_time();
void save_last_relay_time(std::uint64_t unix_us);

/// The last echo that each relay was believed.
struct PopEchoReplayWatermark {
    std::uint64_t timestamp_us;
    std::uint64_t nonce;
    JSON_RECORD(PopEchoReplayWatermark, timestamp_us, nonce)
};
/// `pop_echo_replay.json`, by region.
using PopEchoReplayFile = std::map<std::string, PopEchoReplayWatermark>;
PopEchoReplayFile load_pop_echo_watermark();
void save_pop_echo_watermark(const PopEchoReplayFile& watermarks);

}  // namespace quillomar::host

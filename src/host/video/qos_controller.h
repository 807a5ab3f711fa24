#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/clock.h"
#include "codec/encoder_settings.h"
#include "host/link/road_estimate.h"
#include "protocol/control/test_delay.h"

namespace quillomar::host {

/// How many bytes of files may go out in one go.
struct FileAllowance {
    std::uint64_t each_transfer = 0;
    std::uint64_t all_transfers = 0;
    /// The speed of a slow road, where files only fill what everything else leaves free. 0: they find their
    /// own pace.
    std::uint64_t road_bytes_per_second = 0;
    DEBUG_FIELDS(FileAllowance, each_transfer, all_transfers, road_bytes_per_second)
};

/// Probes the road to the controller, and from what that tells sets the frame rate, the quality of the
/// picture and what is left for files. Belongs to the stream loop.
class QosController {
 public:
    static constexpr float kLowestRatio = 0.15F;
    static constexpr float kHighestRatio = 2.0F;
    static constexpr std::uint32_t kMostFps = 60;

    /// `ratio_floor`: no quality that the controller asks for goes below it.
    QosController(std::uint32_t width, std::uint32_t height, Instant now, float ratio_floor);

    /// A probe to send: once a second, and more often while the session sends much. `sent_bytes`: by the
    /// session, until now; the last of them in a burst, or not.
    std::optional<protocol::TestDelayBody> next_probe(Instant now, std::uint64_t sent_bytes = 0,
                                                      const Burst& burst = {});
    Instant due() const { return road_.next_probe_at(sent_bytes_); }
    /// Takes the answer to a probe, however late; any other body changes nothing. Returns the delay that the
    /// network adds to what it had at best, in milliseconds.
    std::optional<std::uint32_t> on_probe_reply(const protocol::TestDelayBody& reply, Instant now);

    /// Asked once for each frame to be encoded. `dynamic`: the frame before it was a keyframe or a large one,
    /// or there was none. Returns settings for the encoder every three seconds.
    std::optional<codec::EncoderSettings> tick(Instant now, std::uint32_t width, std::uint32_t height,
                                               bool dynamic);

    /// The controller asked for this quality: it holds at once.
    codec::EncoderSettings set_target_ratio(std::uint32_t width, std::uint32_t height, float ratio);
    /// What the encoder is to work with now: the settings, as far as the road carries them. A picture that
    /// stays as it is (`still`) is sharpened with all that the road has left. In one that is smaller than the
    /// display
    /// (`scaled`), text moves by parts of a pixel and looks different each time, which takes more.
    codec::EncoderSettings encoder_settings(bool still, bool scaled = false) const;
    /// A new pipeline runs with these settings already.
    void restart_from(float ratio, const codec::EncoderSettings& settings);
    void set_client_fps_cap(std::uint32_t cap);
    /// The session goes on by another road, of which nothing is known yet.
    void change_road(Instant now, std::uint64_t sent_bytes);

    FileAllowance file_allowance(Instant now) const;

    const RoadEstimate& road() const { return road_; }
    std::uint32_t fps() const { return fps_; }
    std::optional<std::uint32_t> client_fps_cap() const { return client_fps_cap_; }
    float ratio() const { return ratio_; }
    const codec::EncoderSettings& settings() const { return settings_; }
    /// For the log.
    std::string inputs_text(bool dynamic) const;

 private:
    std::span<const std::uint32_t> recent_rtts() const;
    std::optional<std::uint32_t> net_delay() const;
    std::optional<std::uint32_t> net_delay_until(Instant now) const;
    void adjust_fps(Instant now, bool dynamic);
    codec::EncoderSettings adjust_ratio(Instant now, std::uint32_t width, std::uint32_t height);

    RoadEstimate road_;
    std::uint64_t sent_bytes_ = 0;
    std::vector<std::uint32_t> rtt_window_;  ///< milliseconds, the newest last
    Instant judged_at_{};                    ///< when an answer counted for the streak the last time
    std::uint16_t loss_permille_ = 0;
    std::uint32_t zero_loss_streak_ = 0;
    std::uint32_t low_delay_streak_ = 0;

    std::uint64_t probe_counter_ = 0;

    Instant started_at_;
    Instant next_adjust_at_;

    std::uint32_t fps_ = 30;
    std::optional<std::uint32_t> client_fps_cap_;
    std::optional<Instant> static_since_;
    std::optional<std::uint32_t> fps_before_static_;

    codec::EncoderSettings settings_;
    float ratio_;
    float preset_min_ = kLowestRatio;
    float preset_max_;
    float ratio_floor_;
};

/// What QUILLOMAR_QOS_RATIO_FLOOR says, else the lowest ratio there is.
float qos_ratio_floor();

}  // namespace quillomar::host

#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "host/video/frame_rate.h"
#include "host/video/picture_quality.h"
#include "host/video/road_watch.h"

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

/// Shares the road to the controller among what a session sends. When it gets tight, files give way at once,
/// the frame rate with the next picture, and the quality within three seconds. Whatever these say, no picture
/// takes more than the road carries. Belongs to the stream loop.
class QosController {
 public:
    /// `ratio_floor`: no quality that the controller asks for goes below it.
    QosController(codec::Size size, Instant now, float ratio_floor)
        : watch_(now), started_at_(now), rate_(now), quality_(size, now, ratio_floor) {}

    /// A probe to send: once a second, and more often while the session sends much. `sent_bytes`: by the
    /// session, until now; the last of them in a burst, or not.
    std::optional<protocol::TestDelayBody> next_probe(Instant now, std::uint64_t sent_bytes = 0,
                                                      const Burst& burst = {});
    Instant due() const { return watch_.due(); }
    /// Takes the answer to a probe, however late; any other body changes nothing. Returns the delay that the
    /// network adds to what it had at best, in milliseconds.
    std::optional<std::uint32_t> on_probe_reply(const protocol::TestDelayBody& reply, Instant now);
    /// The session goes on by another road, of which nothing is known yet.
    void change_road(Instant now, std::uint64_t sent_bytes);

    /// Asked once for each frame to be encoded. `dynamic`: the frame before it was a keyframe or a large one,
    /// or there was none. Returns settings for the encoder every three seconds.
    std::optional<codec::EncoderSettings> tick(Instant now, codec::Size size, bool dynamic);

    /// The controller asked for this quality: it holds at once.
    codec::EncoderSettings set_target_ratio(codec::Size size, float ratio) {
        return quality_.set_target_ratio(size, ratio);
    }
    void set_client_fps_cap(std::uint32_t cap) { rate_.set_client_cap(cap); }
    /// A new pipeline runs with these settings already.
    void restart_from(float ratio, const codec::EncoderSettings& settings) {
        quality_.restart_from(ratio, settings);
    }

    /// What the encoder is to work with now. A picture that stays as it is (`still`) is sharpened with all
    /// that the road has left. In one that is smaller than the display (`scaled`), text moves by parts of a
    /// pixel and looks different each time, which takes more.
    codec::EncoderSettings encoder_settings(bool still, bool scaled = false) const {
        return quality_.settings_on(road(), still, scaled);
    }
    FileAllowance file_allowance(Instant now) const;

    const RoadEstimate& road() const { return watch_.road(); }
    std::uint32_t fps() const { return rate_.fps(); }
    std::optional<std::uint32_t> client_fps_cap() const { return rate_.client_cap(); }
    float ratio() const { return quality_.ratio(); }
    const codec::EncoderSettings& settings() const { return quality_.settings(); }
    /// For the log.
    std::string inputs_text(bool dynamic) const;

 private:
    RoadWatch watch_;
    Instant started_at_;
    FrameRate rate_;
    PictureQuality quality_;
};

/// What QUILLOMAR_QOS_RATIO_FLOOR says, else the lowest ratio there is.
float qos_ratio_floor();

}  // namespace quillomar::host

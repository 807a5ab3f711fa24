#include "app/core/session/diagnostics_report.h"

#include <gmock/gmock.h>

#include "app/core/session/session_figures.h"

namespace quillomar::app {
namespace {

using ::testing::ElementsAre;
using Notice = DiagnosticsReport::Notice;

/// Returns the value of a row, or std::nullopt if there is no such row.
std::optional<std::string> row(const DiagnosticsSources& sources, const QString& label) {
    set_language(Language::English);
    for (const auto& each : diagnostics_report(sources).rows)
        if (each.label.to_string() == label) return each.value.toStdString();
    return std::nullopt;
}

TEST(DiagnosticsReportTest, FormatsNumbersReadably) {
    bridge::VideoReceiveStats stats;
    const auto bandwidth = [&](double kbps) {
        stats.rx_kbps = kbps;
        return row({.stats = stats}, "rx bandwidth");
    };
    EXPECT_EQ(bandwidth(999), "999 kbps");
    EXPECT_EQ(bandwidth(1000), "1.0 Mbps");
    EXPECT_EQ(format_latency_ms(0), "—");
    EXPECT_EQ(format_latency_ms(14400), "14");
    stats.fps = 30;
    EXPECT_EQ(format_short_statistics(stats, FrameRates{.to_display_fps = 59.6}), "60 fps · — ms");
    stats.latency_us = 9000;
    EXPECT_EQ(format_short_statistics(stats, std::nullopt), "30 fps · 9 ms");
}

TEST(DiagnosticsReportTest, OmitsUnknownValues) {
    bridge::VideoReceiveStats stats;
    stats.decoder_total_us = 1000;
    stats.readback_us = 1500;
    EXPECT_EQ(row({.stats = stats}, "decoder"), std::nullopt);
    stats.timing_available = true;
    EXPECT_EQ(row({.stats = stats}, "decoder"), "0.0 ms") << "never negative";
    EXPECT_EQ(row({.stats = stats}, "received fps"), std::nullopt);
    EXPECT_EQ(row({.rates = FrameRates{.received_fps = 12.34}}, "received fps"), "12.3");
    EXPECT_EQ(row({}, "display path"), std::nullopt);
    EXPECT_EQ(row({.path = {.kind = DisplayPathKind::SharedBuffer}}, "present"), "—");
    EXPECT_EQ(row({.display_mode = DisplayModeSnapshot{1920, 1080, ResolutionVariant::Hidpi}}, "display"),
              "1920×1080 HiDPI");
}

TEST(DiagnosticsReportTest, ShowsAudioProblemsOnlyIfThereAreAny) {
    bridge::VideoReceiveStats stats;
    stats.audio.state = "paused";
    stats.audio.sample_rate = 48000;
    stats.audio.channels = 2;
    stats.audio.frames_played = 72000;
    stats.audio.underruns = 3;
    EXPECT_EQ(row({.stats = stats}, "audio"), "paused (app in background) · 48000Hz×2");
    EXPECT_EQ(row({.stats = stats}, "audio out"), "1.5s · ur 3 · cb 0");
    stats.audio.reopens = 1;
    stats.audio.clipped = 7;
    EXPECT_EQ(row({.stats = stats}, "audio out"), "1.5s · ur 3 · cb 0 · re 1 · clip 7");
}

TEST(DiagnosticsReportTest, SeparatesWarningsFromInformation) {
    set_language(Language::English);
    DiagnosticsSources sources{.path = {.kind = DisplayPathKind::SharedBuffer, .error = "texture refused"}};
    sources.stats.decoder_issues = 1;
    sources.stats.decoder_issue = "no key frame";
    sources.stats.audio.device_name = "Speakers";
    EXPECT_THAT(diagnostics_report(sources).notices,
                ElementsAre(Notice{"decoder issues: no key frame", true}, Notice{"device Speakers", false},
                            Notice{"texture refused", true}));
    sources = {.path = {.kind = DisplayPathKind::SharedBuffer, .error = "texture path not on this platform"}};
    EXPECT_THAT(diagnostics_report(sources).notices,
                ElementsAre(Notice{"texture path not on this platform", false}));
    sources.path.kind = DisplayPathKind::Texture;
    EXPECT_THAT(diagnostics_report(sources).notices, ElementsAre());
}

}  // namespace
}  // namespace quillomar::app

#include "path_benchmark.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <random>

#include "client/audio/sample_buffer.h"
#include "client/video/codec_choice.h"
#include "codec/colour.h"
#include "fault_injection_proxy.h"
#include "platform/testing/test_window.h"
#include "screen.h"
#include "viewer.h"

namespace quillomar::e2e {
namespace {

constexpr std::uint32_t kSpeeds_kbps[] = {300, 400, 600};
constexpr VideoCodec kCodecs[] = {VideoCodec::H264, VideoCodec::H265, VideoCodec::Vp9};
/// The times after a change at which errors are reported.
constexpr std::array<Duration, 3> kMeasuringTimes = {5s, 10s, 20s};
/// The second measured page follows this many others, which are shown only briefly.
constexpr int kSkippedPages = 6;
constexpr Duration kSkippedPageTime = 400ms;

constexpr unsigned long kPaper = 0x1E1E1E;

/// Shows pages of made-up source code in a terminal that covers the display.
class CodeTerminal {
 public:
    explicit CodeTerminal(codec::Size size)
        : size_(size),
          window_(size.width, size.height),
          page_(XCreatePixmap(window_.display(), window_.window(), size.width, size.height, 24)),
          pen_(XCreateGC(window_.display(), page_, 0, nullptr)) {}
    ~CodeTerminal() {
        XFreeGC(window_.display(), pen_);
        XFreePixmap(window_.display(), page_);
    }
    CodeTerminal(const CodeTerminal&) = delete;
    CodeTerminal& operator=(const CodeTerminal&) = delete;

    /// Shows another page, and returns it as it is on the display.
    Picture show_next_page() {
        XSetForeground(window_.display(), pen_, kPaper);
        XFillRectangle(window_.display(), page_, pen_, 0, 0, size_.width, size_.height);
        for (int left = 0; left < static_cast<int>(size_.width); left += kPaneColumns * kLetterWidth) {
            for (int line = 1; line * kLineHeight < static_cast<int>(size_.height); ++line)
                write_line(left, line * kLineHeight);
        }
        XCopyArea(window_.display(), page_, window_.window(), pen_, 0, 0, size_.width, size_.height, 0, 0);
        XSync(window_.display(), False);
        return screenshot(window_.display());
    }

 private:
    // The default font of every X server, 6x13.
    static constexpr int kLetterWidth = 6, kLineHeight = 13;
    static constexpr int kPaneColumns = 110;

    struct Word {
        const char* text;
        unsigned long colour;
    };
    static constexpr Word kWords[] = {
        {"const", 0x569CD6},
        {"auto", 0x569CD6},
        {"return", 0x569CD6},
        {"if (", 0x569CD6},
        {"frame", 0xD4D4D4},
        {"size", 0xD4D4D4},
        {"picture", 0xD4D4D4},
        {"=", 0xD4D4D4},
        {"<", 0xD4D4D4},
        {"->", 0xD4D4D4},
        {"now);", 0xD4D4D4},
        {"&&", 0xD4D4D4},
        {"Duration", 0x4EC9B0},
        {"std::vector", 0x4EC9B0},
        {"Encoder", 0x4EC9B0},
        {"encode(", 0xDCDCAA},
        {"std::min(", 0xDCDCAA},
        {"push_back(", 0xDCDCAA},
        {"\"dropped frame\"", 0xCE9178},
        {"{}", 0xD4D4D4},
        {"1000", 0xB5CEA8},
        {"0x7F", 0xB5CEA8},
        {"// waits for it", 0x6A9955},
        {"bytes_[i]", 0xD4D4D4},
    };

    void write_line(int left, int baseline) {
        int column = static_cast<int>(random_() % 4) * 4;
        const int end = static_cast<int>(std::min(random_() % kPaneColumns, random_() % kPaneColumns));
        while (column < end) {
            const Word& word = kWords[random_() % std::size(kWords)];
            const int length = static_cast<int>(std::string_view(word.text).size());
            if (column + length >= kPaneColumns) return;
            XSetForeground(window_.display(), pen_, word.colour);
            XDrawString(window_.display(), page_, pen_, left + column * kLetterWidth, baseline, word.text,
                        length);
            column += length + 1;
        }
    }

    codec::Size size_;
    testing::TestWindow window_;
    Pixmap page_;
    GC pen_;
    std::mt19937 random_;
};

int brightness(const Bytes& bgra, std::size_t pixel) {
    return (bgra[4 * pixel] + 5 * bgra[4 * pixel + 1] + 2 * bgra[4 * pixel + 2]) / 8;
}

/// Returns how blurred the text is in the worst part of a video frame: 0 if it is perfect, 1 if nothing of it
/// is there. Colours may still be wrong.
double worst_blur(const Picture& page, const Bytes& shown) {
    constexpr std::uint32_t kSide = 64;
    constexpr int kMinInk = 40'000;  // some words
    constexpr int kPaperBrightness = kPaper & 0xFF;
    double worst = 0;
    for (std::uint32_t top = 0; top < page.height; top += kSide) {
        for (std::uint32_t left = 0; left < page.width; left += kSide) {
            int ink = 0, error = 0;
            for (std::uint32_t y = top; y < std::min(top + kSide, page.height); ++y) {
                for (std::uint32_t x = left; x < std::min(left + kSide, page.width); ++x) {
                    const std::size_t pixel = std::size_t{y} * page.width + x;
                    const int original = brightness(page.bgra, pixel);
                    ink += std::abs(original - kPaperBrightness);
                    error += std::abs(original - brightness(shown, pixel));
                }
            }
            if (ink >= kMinInk) worst = std::max(worst, static_cast<double>(error) / ink);
        }
    }
    return worst;
}
constexpr double kReadable = 0.5;  // all letters can be distinguished

/// Returns the page with its colours at half resolution, like in every video frame. Coloured letters are
/// paler there even on the fastest network.
Picture with_colours_of_video(const Picture& page) {
    const auto [width, height, bgra] = page;
    Bytes planes(codec::i420_size(width, height));
    codec::bgra_to_i420(bgra.data(), width, height, {0, 0, width, height}, planes.data());
    const std::uint8_t* u = planes.data() + std::size_t{width} * height;
    const std::uint8_t* v = u + std::size_t{width} * height / 4;
    Picture result{width, height, Bytes(bgra.size())};
    codec::planes_to_bgra({planes.data(), u, v, width, width / 2, width / 2, width, height, false},
                          result.bgra.data());
    return result;
}

/// The measurements for one page.
struct Seen {
    std::optional<double> readable_s;
    /// worst_difference() from the page with the colours of video, at the times in kMeasuringTimes
    std::array<double, kMeasuringTimes.size()> errors{};
};

class PageViewer {
 public:
    explicit PageViewer(client::Session& session)
        : viewer_(session, [this](const client::VideoFrame& frame) { look(frame.picture); }) {}

    void expect(Picture page) {
        Picture sharpest = with_colours_of_video(page);
        state_.change([&](State& state) {
            state = {std::move(page), std::move(sharpest), base::monotonic_now(), {}, 255};
        });
    }
    Seen watch() {
        Seen seen;
        const Instant start = state_.read([](const State& state) { return state.shown_at; });
        for (std::size_t i = 0; i < kMeasuringTimes.size(); ++i) {
            std::this_thread::sleep_until(start + kMeasuringTimes[i]);
            state_.read([&](const State& state) {
                seen.errors[i] = state.error;
                seen.readable_s = state.readable_s;
            });
        }
        return seen;
    }

 private:
    struct State {
        Picture page;
        Picture sharpest;  ///< the best possible video frame
        Instant shown_at{};
        std::optional<double> readable_s;
        double error = 255;
    };

    void look(const codec::DecodedFrame& frame) {
        state_.change([&](State& state) {
            const Picture shown{frame.width, frame.height, *frame.bgra};
            state.error = worst_difference(state.sharpest, shown);
            if (state.readable_s || shown.bgra.size() != state.page.bgra.size()) return;
            if (worst_blur(state.page, shown.bgra) >= kReadable) return;
            state.readable_s = std::chrono::duration<double>(base::monotonic_now() - state.shown_at).count();
        });
    }

    base::Guarded<State> state_;
    Viewer viewer_;
};

}  // namespace

void print_dense_pages(const BenchHost& host, std::string_view only) {
    constexpr const char* kRow = "{:28}{:>9}{:>10}{:>5}{:>5}{:>5}{:>10}{:>5}{:>5}{:>5}\n";
    fmt::print(
        "\nA page full of small text: seconds until it is readable, and the worst error after 5, 10 and "
        "20 s (above 10 is visible)\n");
    fmt::print(kRow, "", "first", "page turn", "", "", "", "scrolling", "", "", "");
    // Otherwise the host would record what the controller plays, because they share a sound server.
    client::set_muted(true);
    const auto [width, height] = host.display;
    for (const VideoCodec codec : kCodecs) {
        for (const std::uint32_t kbps : kSpeeds_kbps) {
            const std::string name =
                fmt::format("{}x{} {} {} kbit/s", width, height, base::enumerator_name(codec), kbps);
            if (name.find(only) == std::string::npos) continue;
            const FaultInjectionProxy proxy(host.address, {.kbps = kbps, .queue = 1s});
            client::set_codec_preference(codec);
            CodeTerminal terminal(host.display);
            const auto first_page = terminal.show_next_page();
            const auto session = host.connect(proxy.address());
            PageViewer viewer(*session);
            viewer.expect(first_page);
            const Seen first = viewer.watch();
            viewer.expect(terminal.show_next_page());
            const Seen after_turning = viewer.watch();
            for (int i = 0; i < kSkippedPages; ++i) {
                terminal.show_next_page();
                std::this_thread::sleep_for(kSkippedPageTime);
            }
            viewer.expect(terminal.show_next_page());
            const Seen after_skipping = viewer.watch();
            const auto seconds = [](const Seen& seen) {
                return seen.readable_s ? fmt::format("{:.1f}", *seen.readable_s) : "-";
            };
            const auto error = [](double value) { return fmt::format("{:.0f}", value); };
            fmt::print(kRow, name, seconds(first), seconds(after_turning), error(after_turning.errors[0]),
                       error(after_turning.errors[1]), error(after_turning.errors[2]),
                       seconds(after_skipping), error(after_skipping.errors[0]),
                       error(after_skipping.errors[1]), error(after_skipping.errors[2]));
            std::fflush(stdout);
        }
    }
    client::set_codec_preference(std::nullopt);
    client::set_muted(false);
}

}  // namespace quillomar::e2e

/*
 * Draws frames whose content depends only on the size, the activity and the frame number, so that
 * equal scenes produce equal sequences. The constructor paints the background and both windows;
 * after that, next() counts the frames and lets change() redraw parts of the right window. Each
 * change goes to a fresh copy of the canvas, because frames handed out earlier still share the old
 * one.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <random>

#include "platform/captured_frame.h"

namespace quillomar::testing {

/// The kind of change between two frames.
enum class Activity { Still, Typing, Scrolling, FastScrolling, Video, Pages };

/// Generates frames of an artificial desktop: a coloured background with two windows full of small text.
class DesktopScene {
 public:
    DesktopScene(std::uint32_t width, std::uint32_t height, Activity activity,
                 std::uint32_t frames_per_second = 30)
        : width_(width),
          height_(height),
          activity_(activity),
          frames_per_second_(frames_per_second),
          canvas_(std::make_shared<Bytes>(4 * width * height)) {
        for (std::uint32_t y = 0; y < height; ++y) {
            for (std::uint32_t x = 0; x < width; ++x) put(x, y, background(x, y));
        }
        // At a width of 1920, this window spans the columns 120 to 840 and the right one 960 to
        // 1800, so they don't overlap.
        write(Window{width / 16, height / 12, width * 3 / 8, height * 5 / 6}, 0);
        write(right_window(), 0);
    }

    /// Returns the next frame. If the desktop is still, all frames share the same pixels.
    platform::CapturedFrame next() {
        const std::uint32_t frame = count_++;
        if (frame > 0 && activity_ != Activity::Still) {
            // Happens for each frame of a moving scene, even if change() then draws nothing. Such
            // frames have equal pixels in different buffers.
            canvas_ = std::make_shared<Bytes>(*canvas_);
            change(frame);
        }
        // The time is derived from the frame number, so rounding errors don't add up: at 30 frames
        // per second, frame 1 is at 1'033'333.
        return {.pixels = canvas_,
                .width = width_,
                .height = height_,
                .captured_at_us = 1'000'000 + std::uint64_t{frame} * 1'000'000 / frames_per_second_,
                .dirty_rects = {},
                .cursor_position = {}};
    }

 private:
    static constexpr std::uint32_t kGlyphWidth = 8;
    static constexpr std::uint32_t kLineHeight = 16;
    struct Window {
        std::uint32_t x, y, width, height;
    };

    Window right_window() const { return {width_ / 2, height_ / 6, width_ * 7 / 16, height_ * 2 / 3}; }

    void change(std::uint32_t frame) {
        const Window window = right_window();
        if (activity_ == Activity::Scrolling) return write(window, frame * 3);
        // like scrolling with a wheel
        if (activity_ == Activity::FastScrolling) return write(window, frame * 60);
        if (activity_ == Activity::Video) return play(window, frame);
        if (activity_ == Activity::Pages) {
            if (frame % 120 == 0) write(window, frame * 1000);  // a new page every four seconds
            return;
        }
        if (frame % 4 != 0) return;  // about eight keys per second
        // Typing wraps around at the right edge and overwrites the line. The window must be at
        // least one glyph wide, or this divides by zero.
        const std::uint32_t column = frame / 4 % (window.width / kGlyphWidth);
        glyph(window.x + column * kGlyphWidth, window.y + window.height - kLineHeight, frame);
    }

    /// Fills a window with text that is scrolled down by `scrolled` rows of pixels.
    void write(Window window, std::uint32_t scrolled) {
        for (std::uint32_t y = 0; y < window.height; ++y) {
            for (std::uint32_t x = 0; x < window.width; ++x) {
                const std::uint32_t line = (y + scrolled) / kLineHeight;
                // Lines start at column 0 to 11 and end after column 30 to 79, which gives them
                // ragged edges.
                const bool indented = x / kGlyphWidth < hash(line) % 12;
                const bool ended = x / kGlyphWidth > 30 + hash(line + 1) % 50;
                // Letter 0 has no bits set and thus appears as a space. The factor 131 exceeds the
                // last column with text, so no two cells hash the same number unless it overflows.
                const std::uint32_t letter = indented || ended ? 0 : hash(line * 131 + x / kGlyphWidth);
                put(window.x + x, window.y + y,
                    text_pixel(letter, x % kGlyphWidth, (y + scrolled) % kLineHeight));
            }
        }
    }

    void glyph(std::uint32_t left, std::uint32_t top, std::uint32_t letter) {
        for (std::uint32_t y = 0; y < kLineHeight; ++y) {
            for (std::uint32_t x = 0; x < kGlyphWidth; ++x)
                put(left + x, top + y, text_pixel(hash(letter), x, y));
        }
    }

    /// Draws the strokes of a letter, and leaves space between letters and between lines.
    static std::uint32_t text_pixel(std::uint32_t letter, std::uint32_t x, std::uint32_t y) {
        const bool inside = x < 6 && y >= 3 && y < 12;
        // Each bit from 3 to 11 of the letter stands for a block 2 pixels wide and 3 high, in a
        // grid of 3 by 3 blocks.
        const bool stroke = inside && (letter >> (x / 2 + y / 3 * 3) & 1) != 0;
        return stroke ? 0xFF202020 : 0xFFFCFCFC;
    }

    /// Draws soft moving shapes, with slight noise like that of a camera.
    void play(Window window, std::uint32_t frame) {
        for (std::uint32_t y = 0; y < window.height; ++y) {
            for (std::uint32_t x = 0; x < window.width; ++x) {
                // All three channels get the same noise, 0 to 5, so it changes the brightness
                // rather than the hue.
                const std::uint32_t noise = hash(x + 4099 * y + frame * 7919) % 6;
                // A wave reaches 240 at most, so the sum stays within 245 and can't spill into the
                // next channel.
                const std::uint32_t red = wave(x + 5 * frame) + noise;
                const std::uint32_t green = wave(y * 2 + 3 * frame) + noise;
                const std::uint32_t blue = wave(x + y + 2 * frame) + noise;
                put(window.x + x, window.y + y, 0xFF000000 | red << 16 | green << 8 | blue);
            }
        }
    }

    // Rises from 0 to 240 and falls back within 480 steps, without a jump where it repeats.
    static std::uint32_t wave(std::uint32_t at) { return std::min(at % 480, 480 - at % 480); }
    static std::uint32_t background(std::uint32_t x, std::uint32_t y) {
        return 0xFF000000 | (40 + x / 32 % 64) << 16 | (80 + y / 16 % 64) << 8 | 140;
    }
    static std::uint32_t hash(std::uint32_t value) {
        // Unsigned overflow is intended here: it wraps around and mixes the bits the same way on
        // each platform.
        value = (value ^ value >> 16) * 0x45D9F3B;
        value = (value ^ value >> 16) * 0x45D9F3B;
        return value ^ value >> 16;
    }

    void put(std::uint32_t x, std::uint32_t y, std::uint32_t pixel) {
        std::uint8_t* at = canvas_->data() + 4 * (std::size_t{y} * width_ + x);
        // Stores the lowest byte first, so 0xAARRGGBB ends up in memory as blue, green, red,
        // alpha.
        for (int i = 0; i < 4; ++i) at[i] = static_cast<std::uint8_t>(pixel >> 8 * i);
    }

    std::uint32_t width_;
    std::uint32_t height_;
    Activity activity_;
    std::uint32_t frames_per_second_;
    std::shared_ptr<Bytes> canvas_;
    std::uint32_t count_ = 0;
};

}  // namespace quillomar::testing

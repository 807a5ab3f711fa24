#pragma once

#include <QFont>

namespace quillomar::app {

inline constexpr int kSemibold = 600;

/// Describes how a text is displayed. Sizes are in pixels.
struct TextStyle {
    double size;
    int weight = 400;
    bool monospaced = false;
    double spacing = 0;  ///< between letters

    bool operator==(const TextStyle&) const = default;
};
inline constexpr TextStyle kCaption{10};
inline constexpr TextStyle kSmall{11};
inline constexpr TextStyle kBody{13};
inline constexpr TextStyle kStrong{13, kSemibold};
inline constexpr TextStyle kTitle{15, kSemibold};
inline constexpr TextStyle kHeading{17, kSemibold};
inline constexpr TextStyle kMono{12.5, 500, true, 0.2};

/// Returns the distance from one line to the next, in whole pixels.
int line_height(const TextStyle& type);

/// Returns the font for the current language. Fonts are cached, because finding one takes longer than drawing
/// the text.
const QFont& font_for(const TextStyle& type);

}  // namespace quillomar::app

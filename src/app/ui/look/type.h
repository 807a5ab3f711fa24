#pragma once

#include <QFont>

namespace quillomar::app {

inline constexpr int kSemibold = 600;

/// Describes how a text is displayed. Sizes are in pixels.
struct Type {
    double size;
    int weight = 400;
    bool monospaced = false;
    double spacing = 0;  ///< between letters

    bool operator==(const Type&) const = default;
};
inline constexpr Type kCaption{10};
inline constexpr Type kSmall{11};
inline constexpr Type kBody{13};
inline constexpr Type kStrong{13, kSemibold};
inline constexpr Type kTitle{15, kSemibold};
inline constexpr Type kHeading{17, kSemibold};
inline constexpr Type kMono{12.5, 500, true, 0.2};

/// Returns the distance from one line to the next, in whole pixels.
int line_height(const Type& type);

/// Returns the font for the current language. Fonts are cached, because finding one takes longer than drawing
/// the text.
const QFont& face(const Type& type);

}  // namespace quillomar::app

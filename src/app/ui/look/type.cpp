#include "app/ui/look/type.h"

#include <list>

#include "app/core/common/words.h"

namespace quillomar::app {

int line_height(const Type& type) { return qRound(type.size * 1.35); }

const QFont& face(const Type& type) {
    struct Kept {
        Type type;
        Language language;
        QFont font;
    };
    static std::list<Kept> kept;
    for (const Kept& one : kept)
        if (one.type == type && one.language == language()) return one.font;

    QFont font;
    font.setFamilies({type.monospaced ? "JetBrains Mono" : "Inter",
                      language() == Language::TraditionalChinese ? "Noto Sans CJK TC" : "Noto Sans CJK SC"});
    font.setPointSizeF(type.size * 0.75);  // setPixelSize() only takes whole pixels
    font.setWeight(static_cast<QFont::Weight>(type.weight));
    // Otherwise "://" can become a single glyph.
    if (type.monospaced) font.setStyleStrategy(QFont::PreferNoShaping);
    if (type.spacing != 0) font.setLetterSpacing(QFont::AbsoluteSpacing, type.spacing);
    return kept.emplace_back(type, language(), std::move(font)).font;
}

}  // namespace quillomar::app

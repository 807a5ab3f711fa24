#include "app/ui/theme/text_style.h"

#include <list>

#include "app/core/common/localized_text.h"

namespace quillomar::app {

int line_height(const TextStyle& type) { return qRound(type.size * 1.35); }

const QFont& font_for(const TextStyle& type) {
    struct CachedFont {
        TextStyle type;
        Language language;
        QFont font;
    };
    static std::list<CachedFont> cache;
    for (const CachedFont& one : cache)
        if (one.type == type && one.language == language()) return one.font;

    QFont font;
    font.setFamilies({type.monospaced ? "JetBrains Mono" : "Inter",
                      language() == Language::TraditionalChinese ? "Noto Sans CJK TC" : "Noto Sans CJK SC"});
    font.setPointSizeF(type.size * 0.75);  // setPixelSize() only takes whole pixels
    font.setWeight(static_cast<QFont::Weight>(type.weight));
    // Otherwise "://" can become a single glyph.
    if (type.monospaced) font.setStyleStrategy(QFont::PreferNoShaping);
    if (type.spacing != 0) font.setLetterSpacing(QFont::AbsoluteSpacing, type.spacing);
    return cache.emplace_back(type, language(), std::move(font)).font;
}

}  // namespace quillomar::app

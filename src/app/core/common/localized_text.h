#pragma once

#include <QString>
#include <QStringList>

#include "platform/languages.h"

/// Translated texts of the user interface.
namespace quillomar::app {

using platform::Language;

Language language();
/// Returns the language's code for web pages and the host program, such as "zh-CN".
QString language_code();
/// Texts that are already shown don't change; widgets have to set them again.
void set_language(Language language);
/// Sets the language at startup: the one in `locale.json` in the support folder, or else the user's preferred
/// language. The app never writes that file.
void restore_language();

/// A text in all three languages, for tables of constants:
///
///     constexpr Text kConnect{u"Connect", u"连接", u"連線"};
struct Text {
    constexpr Text(const char16_t* english_, const char16_t* simplified_, const char16_t* traditional_)
        : english(english_), simplified(simplified_), traditional(traditional_) {}
    /// A text that is the same in all languages.
    constexpr explicit Text(const char16_t* everywhere) : Text(everywhere, everywhere, everywhere) {}

    const char16_t* in(Language language) const;

    const char16_t* english;
    const char16_t* simplified;
    const char16_t* traditional;
};

/// A text for the user: a translated one with values for its placeholders %1, %2 …, or a fixed string such as
/// a name.
class LocalizedText {
 public:
    LocalizedText() = default;
    LocalizedText(const Text& text) : text_(text) {}
    LocalizedText(const Text& text, QStringList values) : text_(text), values_(std::move(values)) {}
    explicit LocalizedText(const QString& untranslated) : values_{untranslated} {}

    /// Returns the text in the current language.
    QString to_string() const;
    bool empty() const { return to_string().isEmpty(); }

 private:
    Text text_{u"%1"};
    QStringList values_ = {QString()};
};

}  // namespace quillomar::app

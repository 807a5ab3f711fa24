#pragma once

#include <QString>
#include <QStringList>

#include "platform/languages.h"

/// What the app says, in the language of the moment.
namespace quillomar::app {

using platform::Language;

Language language();
/// The name by which web pages and the host program know it.
QString language_code();
/// Whoever shows texts asks for them again after this.
void set_language(Language language);
/// At the start: the language that `locale.json` in the support folder names, else the one that the person
/// likes best. The app only reads that file.
void restore_language();

/// A text in the three languages, for tables of constants:
///
///     constexpr Text kConnect{u"Connect", u"连接", u"連線"};
struct Text {
    constexpr Text(const char16_t* english_, const char16_t* simplified_, const char16_t* traditional_)
        : english(english_), simplified(simplified_), traditional(traditional_) {}
    /// One that reads the same in all languages.
    constexpr explicit Text(const char16_t* everywhere) : Text(everywhere, everywhere, everywhere) {}

    const char16_t* in(Language language) const;

    const char16_t* english;
    const char16_t* simplified;
    const char16_t* traditional;
};

/// Something to say: a text with values for its %1, %2 …, or words that are as they are, such as a name.
class Words {
 public:
    Words() = default;
    Words(const Text& text) : text_(text) {}
    Words(const Text& text, QStringList values) : text_(text), values_(std::move(values)) {}
    explicit Words(const QString& as_they_are) : values_{as_they_are} {}

    /// In the language of the moment.
    QString now() const;
    bool empty() const { return now().isEmpty(); }

 private:
    Text text_{u"%1"};
    QStringList values_ = {QString()};
};

}  // namespace quillomar::app

#include "app/core/common/localized_text.h"

#include <atomic>
#include <utility>

#include "base/environment.h"
#include "base/file_name.h"
#include "base/files.h"
#include "base/json_record.h"
#include "base/strings.h"

namespace quillomar::app {
namespace {

std::atomic<Language> language_now = Language::English;

struct LocaleFile {
    std::string locale;
    JSON_RECORD(LocaleFile, locale)
};

/// Returns the language that the user has set for this app only, such as "zh-Hant".
std::optional<std::string> chosen_language() {
    constexpr std::size_t kMaxFileSize = 65536;
    const auto text = base::read_text_file(base::application_support_folder() / "locale.json", kMaxFileSize);
    const auto file = text ? base::read_json<LocaleFile>(*text) : fail("there is none");
    const std::string_view locale = file ? base::trim(file->locale) : "";
    if (locale.empty()) return std::nullopt;
    return std::string(locale);
}

}  // namespace

Language language() { return language_now; }
void set_language(Language language) { language_now = language; }

QString language_code() {
    constexpr Text kCode{u"en", u"zh-CN", u"zh-TW"};
    return LocalizedText(kCode).to_string();
}

void restore_language() {
    const auto chosen = chosen_language();
    set_language(platform::supported_language(chosen ? chosen : platform::preferred_language()));
}

const char16_t* Text::in(Language language) const {
    switch (language) {
        case Language::English: return english;
        case Language::SimplifiedChinese: return simplified;
        case Language::TraditionalChinese: return traditional;
    }
    std::unreachable();
}

QString LocalizedText::to_string() const {
    const QString translated = QString::fromUtf16(text_.in(language()));
    // Replaces all placeholders in one pass, so that a "%1" in a value stays as it is.
    QString result;
    for (qsizetype i = 0; i < translated.size(); ++i) {
        const int number =
            i + 1 < translated.size() && translated[i] == u'%' ? translated[i + 1].digitValue() : -1;
        if (number < 1 || number > values_.size()) {
            result += translated[i];
            continue;
        }
        QString value = values_[number - 1];
        result += value.removeIf([](QChar each) { return base::is_bidi_control(each.unicode()); });
        ++i;
    }
    return result;
}

}  // namespace quillomar::app

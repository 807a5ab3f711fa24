#include "app/core/common/words.h"

#include <atomic>

namespace quillomar::app {
namespace {

std::atomic<Language> language_now = Language::SimplifiedChinese;

}  // namespace

Language language() { return language_now; }
void set_language(Language language) { language_now = language; }

QString Words::now() const {
    const Language language = app::language();
    const char16_t* const text = language == Language::English             ? text_.english
                                 : language == Language::SimplifiedChinese ? text_.simplified
                                                                           : text_.traditional;
    QString said = QString::fromUtf16(text);
    // All at once: a value that holds a "%1" itself stays as it is.
    QString result;
    for (qsizetype i = 0; i < said.size(); ++i) {
        const int number = i + 1 < said.size() && said[i] == u'%' ? said[i + 1].digitValue() : -1;
        if (number < 1 || number > values_.size()) {
            result += said[i];
            continue;
        }
        result += values_[number - 1];
        ++i;
    }
    return result;
}

}  // namespace quillomar::app

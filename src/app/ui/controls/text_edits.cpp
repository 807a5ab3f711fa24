#include "app/ui/controls/text_edits.h"

#include "app/core/common/common_texts.h"
#include "app/ui/controls/popover_menu.h"

namespace quillomar::app {
namespace {

constexpr Text kCut{u"Cut", u"剪切", u"剪下"};
constexpr Text kPaste{u"Paste", u"粘贴", u"貼上"};
constexpr Text kSelectAll{u"Select all", u"全选", u"全選"};

Text label_for(TextEdit edit) {
    switch (edit) {
        case TextEdit::Cut: return kCut;
        case TextEdit::Copy: return kCopy;
        case TextEdit::Paste: return kPaste;
        case TextEdit::SelectAll: break;
    }
    return kSelectAll;
}

}  // namespace

std::optional<TextEdit> text_edit_of(const QKeyEvent& key) {
    if (key.matches(QKeySequence::Cut)) return TextEdit::Cut;
    if (key.matches(QKeySequence::Copy)) return TextEdit::Copy;
    if (key.matches(QKeySequence::Paste)) return TextEdit::Paste;
    if (key.matches(QKeySequence::SelectAll)) return TextEdit::SelectAll;
    return std::nullopt;
}

QFuture<std::optional<TextEdit>> open_text_menu(QWidget* text, const QContextMenuEvent& event,
                                                const std::vector<TextEdit>& possible) {
    std::vector<PopoverMenuOption> options;
    options.reserve(possible.size());
    for (const TextEdit edit : possible) options.emplace_back(edit, label_for(edit));
    const QRect pointer(text->window()->mapFromGlobal(event.globalPos()), QSize(1, 1));
    return open_popover_menu(text, pointer, options).then([](const QVariant& chosen) {
        return chosen.isValid() ? std::optional(chosen.value<TextEdit>()) : std::nullopt;
    });
}

}  // namespace quillomar::app

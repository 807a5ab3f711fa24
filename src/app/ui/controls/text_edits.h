#pragma once

#include <QContextMenuEvent>
#include <QFuture>
#include <QKeyEvent>
#include <QWidget>
#include <optional>
#include <vector>

/// What people do with the text of a field, by their shortcuts and by the menu under the pointer.
namespace quillomar::app {

enum class TextEdit { Cut, Copy, Paste, SelectAll };

std::optional<TextEdit> text_edit_of(const QKeyEvent& key);
/// Opens a menu of those that are possible now; nothing when it is dismissed.
QFuture<std::optional<TextEdit>> open_text_menu(QWidget* text, const QContextMenuEvent& asked,
                                                const std::vector<TextEdit>& possible);

}  // namespace quillomar::app

#pragma once

#include <QContextMenuEvent>
#include <QFuture>
#include <QKeyEvent>
#include <QWidget>
#include <optional>
#include <vector>

/// Editing commands for text fields, from keyboard shortcuts and from the context menu.
namespace quillomar::app {

enum class TextEdit { Cut, Copy, Paste, SelectAll };

std::optional<TextEdit> text_edit_of(const QKeyEvent& key);
/// Opens a context menu with the `possible` commands. Returns std::nullopt if it is dismissed.
QFuture<std::optional<TextEdit>> open_text_menu(QWidget* text, const QContextMenuEvent& event,
                                                const std::vector<TextEdit>& possible);

}  // namespace quillomar::app

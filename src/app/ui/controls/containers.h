#pragma once

#include <QLayout>
#include <QWidget>
#include <vector>

#include "app/core/common/localized_text.h"
#include "app/ui/theme/palette.h"

/// Containers for the controls of a page.
namespace quillomar::app {

/// A rounded box on the page: `new Card(column({title, 12, field}), 20)`.
class Card : public QWidget {
    Q_OBJECT
 public:
    explicit Card(QLayout* content, int padding = 20);

 protected:
    void paintEvent(QPaintEvent* event) override;
};

/// Rows with lines between them in one box, under a small header if there are words for it. Hidden rows take
/// no line.
class GroupedSection : public QWidget {
    Q_OBJECT
 public:
    explicit GroupedSection(LocalizedText header = {}, const std::vector<QWidget*>& rows = {});

    /// Replaces the rows and deletes the previous ones.
    void set_rows(const std::vector<QWidget*>& rows);

 private:
    class Rows;
    Rows* const rows_;
};

/// A thin line between parts of a page.
class Divider : public QWidget {
    Q_OBJECT
 public:
    explicit Divider(Qt::Orientation orientation = Qt::Horizontal);

 protected:
    void paintEvent(QPaintEvent* event) override;
};

}  // namespace quillomar::app

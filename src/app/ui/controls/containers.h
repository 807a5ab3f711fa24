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

/// Rows in a box, with lines between them. If `header` isn't empty, it is shown above the box. Hidden rows
/// have no line.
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

#include <QAbstractButton>
#include <QApplication>
#include <QEvent>
#include <QLabel>
#include <QLineEdit>
#include <QRegularExpression>
#include <QSet>
#include <iostream>
#include <thread>

#include "app/ui/window/main_window.h"
#include "app/ui/window/run_app.h"

/// The app with an interface for tests. For each control's name on standard input, it prints the control's
/// visible area on the screen and its text, "X Y WIDTH HEIGHT TEXT", or nothing if it isn't visible. Names
/// may contain "*", and may be followed by "|" and a text that the control must contain. "?" prints the names
/// of all visible controls, and "!" all texts that have been shown so far.
namespace quillomar::app {
namespace {

QString text_of(const QWidget* widget) {
    if (const auto* const label = qobject_cast<const QLabel*>(widget)) return label->text();
    if (const auto* const field = qobject_cast<const QLineEdit*>(widget)) return field->text();
    if (const auto* const button = qobject_cast<const QAbstractButton*>(widget)) return button->text();
    QStringList texts{widget->accessibleName()};
    for (const QLabel* const label : widget->findChildren<QLabel*>()) texts += label->text();
    return texts.join(u' ');
}

bool can_be_seen(const QWidget* widget) {
    return widget->isVisible() && widget->isEnabled() && !widget->visibleRegion().isEmpty();
}

QString visible_controls(const MainWindow& window) {
    QStringList names;
    for (const QWidget* const widget : window.findChildren<QWidget*>()) {
        if (can_be_seen(widget) && !widget->objectName().isEmpty()) names += widget->objectName();
    }
    return names.join(u' ');
}

/// Completes changes of the layout, because the user only sees the result.
void update_layout() {
    constexpr int kRounds = 5;  // a change of a widget can change the layout around it
    for (int round = 0; round < kRounds; ++round)
        QCoreApplication::sendPostedEvents(nullptr, QEvent::LayoutRequest);
}

QString look_for(const MainWindow& window, const QString& name) {
    update_layout();
    const QRegularExpression pattern(
        QRegularExpression::wildcardToRegularExpression(name.section('|', 0, 0)));
    const QString text = name.section('|', 1);
    for (const QWidget* const widget : window.findChildren<QWidget*>(pattern)) {
        if (!can_be_seen(widget) || !text_of(widget).contains(text)) continue;
        const QRect seen = widget->visibleRegion().boundingRect();
        const QPoint corner = widget->mapToGlobal(seen.topLeft());
        return QString("%1 %2 %3 %4 %5")
            .arg(corner.x())
            .arg(corner.y())
            .arg(seen.width())
            .arg(seen.height())
            .arg(text_of(widget).replace(u'\n', u' '));
    }
    return {};
}

/// Collects all texts that the app has drawn.
class Texts : public QObject {
 public:
    explicit Texts(QObject* parent) : QObject(parent) { qApp->installEventFilter(this); }
    QString all() const { return QStringList(texts_.begin(), texts_.end()).join(QChar(0x1E)); }

 protected:
    bool eventFilter(QObject* object, QEvent* event) override {
        const auto* const widget = qobject_cast<const QWidget*>(object);
        if (event->type() != QEvent::Paint || !widget) return false;
        const auto* const label = qobject_cast<const QLabel*>(widget);
        const auto* const button = qobject_cast<const QAbstractButton*>(widget);
        const auto* const field = qobject_cast<const QLineEdit*>(widget);
        for (QString text : {label ? label->text() : QString(), button ? button->text() : QString(),
                             field ? field->placeholderText() : QString(), widget->accessibleName()})
            if (!text.isEmpty()) texts_ << text.replace(u'\n', u' ');
        return false;
    }

 private:
    QSet<QString> texts_;
};

void answer_questions(MainWindow& window) {
    const auto* const texts = new Texts(&window);
    std::thread([&window, texts] {
        for (std::string name; std::getline(std::cin, name);) {
            QString seen;
            const auto look = [&] {
                seen = name == "?"   ? visible_controls(window)
                       : name == "!" ? texts->all()
                                     : look_for(window, QString::fromStdString(name));
            };
            QMetaObject::invokeMethod(&window, look, Qt::BlockingQueuedConnection);
            std::cout << "seen " << seen.toStdString() << std::endl;
        }
    }).detach();
}

}  // namespace
}  // namespace quillomar::app

int main(int count, char** arguments) {
    // Otherwise std::getline() locks stdin, and exit() waits for the lock.
    std::ios::sync_with_stdio(false);
    return quillomar::app::run_app(count, arguments, quillomar::app::answer_questions);
}

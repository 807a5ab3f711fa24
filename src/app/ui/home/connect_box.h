#pragma once

#include <QBoxLayout>

#include "app/core/app/app.h"
#include "app/ui/controls/containers.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/controls/text_field.h"

namespace quillomar::app {

/// Lets the user enter the computer to connect to.
class ConnectBox : public GroupedSection {
    Q_OBJECT
 public:
    explicit ConnectBox(App& app);

 Q_SIGNALS:
    void connected(const QString& target);

 protected:
    void resizeEvent(QResizeEvent* event) override;

 private:
    QFuture<void> submit();
    void show_problem(const LocalizedText& problem);

    App& app_;
    MacTextField* const address_;
    MacButton* const connect_;
    QBoxLayout* const line_;
    Label* const problem_;
    QWidget* const problem_row_;
};

}  // namespace quillomar::app

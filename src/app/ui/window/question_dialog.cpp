#include "app/ui/window/question_dialog.h"

#include "app/core/common/common_texts.h"
#include "app/ui/controls/dialog.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/controls/selectable_text.h"
#include "app/ui/window/failure_details_dialog.h"

namespace quillomar::app {
void show_question_dialog(QWidget* window, Navigator& navigator) {
    const Question question = *navigator.question();
    if (question.text.empty() && !question.details.isEmpty()) {
        show_failure_details_dialog(window, question.details).then(&navigator, [&navigator](const QVariant&) {
            navigator.answer(false);
        });
        return;
    }
    auto* const content = new QWidget;
    QWidget* text = nullptr;
    if (question.selectable) {
        text = new SelectableText("question-text", question.title, kBody, question.text.to_string());
    } else {
        text = new Label("question-text", question.text);
    }
    QVBoxLayout* const parts = column({text});
    content->setLayout(parts);
    if (!question.details.isEmpty()) {
        auto* const details = new MacButton("question-details", kDetails);
        QObject::connect(details, &MacButton::clicked, content,
                         [window, text = question.details] { show_failure_details_dialog(window, text); });
        add(*parts, {12, details});
    }

    const auto accept = [&navigator, content] {
        if (!navigator.ignores_clicks()) close_overlay(content, true);
    };
    AppDialog dialog{.title = question.title,
                     .content = content,
                     .primary = {.label = question.yes, .run = accept, .destructive = question.destructive},
                     .enter_activates_primary = question.enter_activates_primary,
                     .dismissible = question.dismissible};
    if (!question.no.empty()) dialog.secondary = DialogAction{.label = question.no};
    show_app_dialog(window, std::move(dialog)).then(&navigator, [&navigator](const QVariant& accepted) {
        navigator.answer(accepted.toBool());
    });
}

}  // namespace quillomar::app

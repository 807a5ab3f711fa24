#include "app/ui/window/question_dialog.h"

#include "app/core/common/six_digits.h"
#include "app/ui/controls/dialog.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/controls/selectable_text.h"
#include "app/ui/controls/text_field.h"
#include "app/ui/window/failure_details_dialog.h"

namespace quillomar::app {
namespace {

constexpr Text kDetails{u"Details", u"详情", u"詳情"};

}  // namespace

void show_question_dialog(QWidget* window, Stage& stage) {
    const Question question = *stage.question();
    // A yes is a text, be it an empty one.
    const auto answer = [&stage](const QVariant& given) {
        stage.answer(given.typeId() == QMetaType::QString, given.toString());
    };
    if (question.text.empty() && !question.details.isEmpty()) {
        show_failure_details_dialog(window, question.details).then(&stage, answer);
        return;
    }
    auto* const content = new QWidget;
    QWidget* text = nullptr;
    if (question.selectable) {
        text = new SelectableText("question-text", question.title, kBody, question.text.now());
    } else {
        text = new Label("question-text", question.text);
    }
    MacTextField* field = nullptr;
    if (question.field) {
        field = question.field->secret ? new PasswordField("question-field", question.field->placeholder)
                                       : new MacTextField("question-field", question.field->placeholder);
        if (question.field->six_digits) take_six_digits(field);
        field->set_error(question.trouble);
        content->setLayout(column({text, 12, new FormFieldFrame(field, question.field->label)}));
        content->setFocusProxy(field);
    } else {
        content->setLayout(column({text}));
    }
    if (!question.details.isEmpty()) {
        auto* const details = new MacButton("question-details", kDetails);
        QObject::connect(details, &MacButton::clicked, content,
                         [window, text = question.details] { show_failure_details_dialog(window, text); });
        add(*static_cast<QBoxLayout*>(content->layout()), {12, details});
    }

    const auto accept = [&stage, content, field, six_digits = question.field && question.field->six_digits] {
        if (stage.is_deaf()) return;
        if (six_digits && !is_six_digits(field->text())) return field->set_error(kEnterSixDigits);
        close_layer(content, field ? field->text() : QString());
    };
    AppDialog dialog{.title = question.title,
                     .content = content,
                     .primary = {.label = question.yes, .run = accept, .destructive = question.destructive},
                     .enter_activates_primary = question.enter_activates_primary,
                     .dismissible = question.dismissible};
    if (!question.no.empty()) dialog.secondary = DialogAction{.label = question.no};
    show_app_dialog(window, std::move(dialog)).then(&stage, answer);
}

}  // namespace quillomar::app

#pragma once

#include <QWidget>

#include "app/core/files/remote_files.h"

namespace quillomar::app {

class Label;
class MacButton;

/// What is known about the chosen file, where it would go to, and the button that brings it.
class FileDetailsView : public QWidget {
    Q_OBJECT
 public:
    explicit FileDetailsView(RemoteFiles& files);

 private:
    void refresh();

    RemoteFiles& files_;
    Label *const title_, *const size_, *const kind_, *const modified_, *const destination_;
    MacButton* const pull_;
};

}  // namespace quillomar::app

#pragma once

#include <QWidget>

#include "app/core/files/remote_files.h"

namespace quillomar::app {

class Label;
class MacButton;

/// Shows the details of the selected file, the destination folder, and the button that starts the download.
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

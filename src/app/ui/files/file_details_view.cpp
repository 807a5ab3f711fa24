#include "app/ui/files/file_details_view.h"

#include <utility>

#include "app/core/files/file_texts.h"
#include "app/core/files/remote_folder.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/mac_button.h"

namespace quillomar::app {
namespace {

constexpr Text kSize{u"Size", u"大小", u"大小"};
constexpr Text kKind{u"Kind", u"类型", u"類型"};
constexpr Text kModified{u"Modified", u"修改", u"修改"};
constexpr Text kDestination{u"Save to", u"本地", u"儲存到"};
constexpr Text kNotChosen{u"Not chosen", u"未选择", u"未選擇"};
constexpr Text kNothing{u"No file selected", u"未选择文件", u"未選擇檔案"};
constexpr Text kSeveral{u"%1 items selected", u"已选择 %1 项", u"已選擇 %1 個項目"};
constexpr Text kUnknown{u"-"};
constexpr Text kPull{u"Download", u"拉取到本地", u"下載"};
constexpr Text kPullSelected{u"Download selected", u"拉取所选项目", u"下載所選項目"};
constexpr Text kFile{u"File", u"文件", u"檔案"};
constexpr Text kFolder{u"Folder", u"目录", u"資料夾"};
constexpr Text kLink{u"Link", u"链接", u"連結"};
constexpr Text kRootFolder{u"Root folder", u"根目录", u"根資料夾"};

const Text& label_of(bridge::FileEntryKindDto kind) {
    switch (kind) {
        case bridge::FileEntryKindDto::File: return kFile;
        case bridge::FileEntryKindDto::Directory: return kFolder;
        case bridge::FileEntryKindDto::Symlink: return kLink;
        case bridge::FileEntryKindDto::Drive: return kRootFolder;
    }
    std::unreachable();
}

QLayout* fact(const Text& label, Label* value) {
    constexpr int kLabelWidth = 56;
    auto* const name = new Label(label, kSmall, &AppPalette::label_secondary);
    name->setFixedWidth(kLabelWidth);
    return row({name, stretched(value)});
}

}  // namespace

FileDetailsView::FileDetailsView(RemoteFiles& files)
    : files_(files),
      title_(new Label("files-chosen", {}, kStrong)),
      size_(new Label("files-size", {}, kSmall)),
      kind_(new Label("files-kind", {}, kSmall)),
      modified_(new Label("files-modified", {}, kSmall)),
      destination_(new Label("files-destination", {}, kSmall)),
      pull_(
          new MacButton("files-pull", kPull, MacButtonVariant::Accent, MacButtonSize::Regular, "download")) {
    title_->set_lines(2);
    destination_->set_lines(2);
    setLayout(column({title_, 8, fact(kSize, size_), 4, fact(kKind, kind_), 4, fact(kModified, modified_), 4,
                      fact(kDestination, destination_), 12, row({stretched(pull_)}), kStretch}));
    connect(pull_, &MacButton::clicked, &files, &RemoteFiles::pull_selection);
    connect(&files, &RemoteFiles::changed, this, &FileDetailsView::refresh);
    refresh();
}

void FileDetailsView::refresh() {
    const std::size_t selected = files_.selected_paths().size();
    const bool several = selected > 1;
    const auto entry = files_.entry_to_pull();
    // Hosts report the size of a folder without its files.
    const bool has_size = entry && !is_folder(*entry);
    if (several)
        title_->set_text({kSeveral, {QString::number(selected)}});
    else
        title_->set_text(entry ? LocalizedText(QString::fromStdString(entry->name)) : kNothing);
    size_->set_text(has_size ? LocalizedText(format_file_size(entry->size_bytes)) : kUnknown);
    kind_->set_text(entry ? label_of(entry->kind) : kUnknown);
    modified_->set_text(entry ? LocalizedText(format_file_time(entry->modified)) : kUnknown);
    const QString folder = QString::fromStdString(files_.destination().string());
    destination_->set_text(folder.isEmpty() ? kNotChosen : LocalizedText(folder));
    pull_->set_text(several ? kPullSelected : kPull);
    pull_->set_ready(files_.can_pull());
    pull_->set_busy(files_.pulling());
}

}  // namespace quillomar::app

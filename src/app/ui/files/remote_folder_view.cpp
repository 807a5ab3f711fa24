#include "app/ui/files/remote_folder_view.h"

#include <QBoxLayout>

#include "app/core/files/remote_folder.h"
#include "app/ui/controls/check_box.h"
#include "app/ui/controls/common_widgets.h"
#include "app/ui/controls/containers.h"
#include "app/ui/controls/horizontal_scroll_area.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/controls/scroll_page.h"
#include "app/ui/files/remote_file_row.h"

namespace quillomar::app {
namespace {

constexpr Text kUp{u"Up", u"上一级", u"上一層"};
constexpr Text kHidden{u"Hidden items", u"隐藏项", u"隱藏項目"};
constexpr Text kNothing{u"No files to show", u"没有可显示的文件", u"沒有可顯示的檔案"};
constexpr Text kMore{u"Load more", u"加载更多", u"載入更多"};
constexpr Text kLoading{u"Loading…", u"加载中...", u"載入中…"};
constexpr int kListHeight = 190;

std::string folder_above(const std::string& path) {
    const std::size_t slash = path.rfind('/');
    return slash == std::string::npos ? "" : path.substr(0, slash);
}

}  // namespace

RemoteFolderView::RemoteFolderView(RemoteFiles& files)
    : files_(files),
      up_(new ActionChip("files-up", "arrow-up", kUp)),
      links_(row({})),
      hidden_(new CheckBox("files-hidden", kHidden)),
      rows_(column({})),
      empty_(new Label("files-none", kNothing, kBody, &AppPalette::label_secondary)),
      more_(new MacButton("files-more", kMore, MacButtonVariant::Plain, MacButtonSize::Small)) {
    // Keeps the list at the same height for all folders. Otherwise the remote video below it would move.
    auto* const strut = new QWidget;
    strut->setFixedSize(0, kListHeight);
    QVBoxLayout* const entries = column({rows_, centred(empty_), centred(more_), kStretch}, {0, 4, 8, 4});
    auto* const list = new ScrollArea(make_widget(row({stretched(entries), strut})));
    list->setMaximumHeight(kListHeight);
    setLayout(
        column({row({stretched(new HorizontalScrollArea(make_widget(row({up_, 8, links_})))), 8, hidden_}), 4,
                new Divider, stretched(list)}));

    connect(up_, &ActionChip::clicked, this, [this] { files_.navigate_to(folder_above(files_.path())); });
    connect(hidden_, &CheckBox::toggle_requested, &files, &RemoteFiles::show_hidden);
    connect(more_, &MacButton::clicked, &files, &RemoteFiles::load_more);
    connect(&files, &RemoteFiles::changed, this, &RemoteFolderView::refresh);
    show_path();
    refresh();
}

void RemoteFolderView::refresh() {
    if (files_.path() != shown_path_) show_path();
    show_entries();
    up_->setEnabled(!files_.path().empty());
    hidden_->set_on(files_.shows_hidden());
    empty_->setVisible(files_.entries().empty() && !files_.loading());
    more_->setVisible(files_.has_more());
    more_->set_ready(!files_.loading());
    more_->set_text(files_.loading() ? kLoading : kMore);
}

/// Shows the path. Each folder in it is a link.
void RemoteFolderView::show_path() {
    shown_path_ = files_.path();
    clear(*links_);
    const auto add_link = [this](const QString& name, const std::string& path) {
        auto* const link =
            new MacButton("", LocalizedText(name), MacButtonVariant::Plain, MacButtonSize::Small);
        link->setObjectName("files-path-" + name);
        connect(link, &MacButton::clicked, this, [this, path] { files_.navigate_to(path); });
        links_->addWidget(link);
    };
    add_link(QStringLiteral("/shared"), "");
    for (std::size_t start = 0, end = 0; start < shown_path_.size(); start = end + 1) {
        end = std::min(shown_path_.find('/', start), shown_path_.size());
        links_->addWidget(new Label(Text(u"/"), kBody, &AppPalette::label_tertiary));
        add_link(QString::fromStdString(shown_path_.substr(start, end - start)), shown_path_.substr(0, end));
    }
}

void RemoteFolderView::show_entries() {
    if (files_.listing() != std::exchange(shown_listing_, files_.listing())) {
        clear(*rows_);
        shown_.clear();
    }
    for (std::size_t i = shown_.size(); i < files_.entries().size(); ++i) {
        auto* const row = new RemoteFileRow(files_.entries()[i]);
        connect(row, &RemoteFileRow::clicked, this, [this, row] { files_.focus_and_toggle(row->entry()); });
        connect(row, &RemoteFileRow::opened, this,
                [this, row] { files_.navigate_to(path_in(files_.path(), row->entry().name)); });
        rows_->addWidget(row);
        shown_.push_back(row);
    }
    const auto& focused = files_.focused_entry();
    for (RemoteFileRow* const row : shown_) {
        const std::string& path = row->entry().path;
        row->show_state(files_.selected_paths().contains(path), focused && focused->path == path);
    }
}

}  // namespace quillomar::app

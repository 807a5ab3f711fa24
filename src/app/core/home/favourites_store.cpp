#include "app/core/home/favourites_store.h"

namespace quillomar::app {

FavouritesStore::FavouritesStore() {
    const auto& ids = file_.get().device_ids;
    favourites_.insert(ids.begin(), ids.end());
    favourites_.erase("");
}

void FavouritesStore::toggle_favourite(const std::string& id) {
    if (favourites_.erase(id) == 0) favourites_.insert(id);
    file_.set({.device_ids = {favourites_.begin(), favourites_.end()}});
    Q_EMIT changed();
}

}  // namespace quillomar::app

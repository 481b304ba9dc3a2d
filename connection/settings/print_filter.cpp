// The home of the print filter that all printed lists pass. Who prints holds it until the print has ended, so
// it may be replaced at any time.
#include "foundation/lists/print_filter.h"

#include <mutex>

#include "connection/connlib.h"

using namespace quorvane;

namespace {

std::mutex filter_lock;
auto& filter = *new std::shared_ptr<const KVListFilter>;  // static objects may still print

std::shared_ptr<const KVListFilter> get_filter() {
    std::lock_guard guard(filter_lock);
    return filter;
}

int set_filter(const TKVList* options, const TKVList* data) {
    std::shared_ptr<KVListFilter> loaded;
    int result = CONN_SUCCESS;
    if (options || data) {
        loaded = std::make_shared<KVListFilter>("log-filter");
        if (loaded->Init(options, data) != 0) {
            loaded.reset();
            result = CONN_ERROR_INIT;
        }
    }
    std::lock_guard guard(filter_lock);
    filter = loaded;
    return result;
}

constexpr PrintFilterHome home = {get_filter, set_filter};
[[maybe_unused]] const bool moved_in = (set_print_filter_home(&home), true);

}  // namespace

int ConnSetTKVListPrintFilter(kv_list* options, kv_list* data) {
    return set_filter(options, data);
}

std::shared_ptr<const KVListFilter> ConnGetTKVListPrintFilter() {
    return get_filter();
}

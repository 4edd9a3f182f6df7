#pragma once

#include <string_view>

namespace qel {

// Where a library of the family, or one of its two runtimes, is looked for before the ordinary
// search: the handle of the loaded library, or null for any other name and every failure. Each
// library of the family compiles this for itself, since "its own directory" is that of the calling
// library's file.
void* companion_load_hook(std::string_view name);

}  // namespace qel

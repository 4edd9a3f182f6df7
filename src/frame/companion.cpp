#include "frame/companion.hpp"

#include <dlfcn.h>

#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace qel {
namespace {

// Nothing here throws: callers go on where memory is refused.

// The folder of a file as an absolute path, or empty where that is not to be had.
void find_folder(const char* file, char (&folder)[PATH_MAX]) {
  const char* const slash = std::strrchr(file, '/');
  char name[PATH_MAX];
  const int length = slash ? slash + 1 - file : 0;
  if (std::snprintf(name, PATH_MAX, "%.*s.", length, file) >= PATH_MAX || !realpath(name, folder))
    *folder = 0;
}

// The folder of the link through which this library was loaded, and that of its file. Taken while
// it is loaded, when a relative path to it still holds.
struct Folders {
  char of_link[PATH_MAX]{}, of_file[PATH_MAX]{};

  Folders() {
    static const char here = 0;
    Dl_info self;
    if (!dladdr(&here, &self)) return;
    find_folder(self.dli_fname, of_link);
    char file[PATH_MAX];
    if (realpath(self.dli_fname, file)) find_folder(file, of_file);
  }
};
const Folders own;

void* load_from(const char* sibling, std::string_view name) {
  for (const char* const folder : {own.of_link, own.of_file}) {
    char path[PATH_MAX];
    const int length = std::snprintf(path, PATH_MAX, "%s/%s%.*s", folder, sibling,
                                     static_cast<int>(name.size()), name.data());
    if (!*folder || length >= PATH_MAX) continue;
    if (void* const found = dlopen(path, RTLD_NOW | RTLD_LOCAL)) return found;
  }
  return nullptr;
}

}  // namespace

void* companion_load_hook(std::string_view name) {
  if (name.starts_with("libqel_")) return load_from("", name);
  const char* sibling = name.starts_with("libnuv.so.12")    ? "../nuv/"
                        : name.starts_with("libzeqt5md.so") ? "../compiler/"
                                                            : nullptr;
  if (!sibling) return nullptr;
  // A library that is already loaded from there is found, not loaded again.
  void* library = load_from(sibling, name);
  return library ? library : load_from("", name);
}

}  // namespace qel

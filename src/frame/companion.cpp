#include "frame/companion.hpp"

#include <dlfcn.h>

#include <array>
#include <filesystem>
#include <string>

namespace fs = std::filesystem;

namespace qel {
namespace {

// The folder of the link through which this library was loaded, and that of its file. Taken while
// it is loaded, when a relative path to it still holds; never destroyed, as callers may go on while
// the process ends.
using Directories = std::array<fs::path, 2>;
const Directories& own_directories = *new Directories([] {
  static const char here = 0;
  Dl_info self;
  std::error_code none;
  if (!dladdr(&here, &self)) return Directories();
  return Directories{fs::absolute(self.dli_fname, none).parent_path(),
                     fs::canonical(self.dli_fname, none).parent_path()};
}());

void* load_from(const char* sibling, std::string_view name) {
  for (const fs::path& directory : own_directories) {
    if (directory.empty()) continue;
    if (void* const found = dlopen((directory / sibling / name).c_str(), RTLD_NOW | RTLD_LOCAL))
      return found;
  }
  return nullptr;
}

}  // namespace

void* companion_load_hook(std::string_view name) {
  if (name.starts_with("libqel_")) return load_from("", name);
  const char* sibling = name.starts_with("libnuv.so.12")    ? "../nuv"
                        : name.starts_with("libzeqt5md.so") ? "../compiler"
                                                            : nullptr;
  if (!sibling) return nullptr;
  // A library that is already loaded from there is found, not loaded again.
  void* library = load_from(sibling, name);
  return library ? library : load_from("", name);
}

}  // namespace qel

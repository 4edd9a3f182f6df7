#include "frame/companion.hpp"

#include <dlfcn.h>

#include <filesystem>
#include <string>

namespace qel {
namespace {

// Taken while this library is loaded, when a relative path to it still holds.
const std::filesystem::path own_directory = [] {
  static const char here = 0;
  Dl_info self;
  std::error_code none;
  if (!dladdr(&here, &self)) return std::filesystem::path();
  return std::filesystem::canonical(self.dli_fname, none).parent_path();
}();

void* load_from(const std::filesystem::path& directory, std::string_view name) {
  return own_directory.empty() ? nullptr
                               : dlopen((directory / name).c_str(), RTLD_NOW | RTLD_LOCAL);
}

}  // namespace

void* companion_load_hook(std::string_view name) {
  if (name.starts_with("libqel_")) return load_from(own_directory, name);
  const char* sibling = name.starts_with("libnuv.so.12")    ? "../nuv"
                        : name.starts_with("libzeqt5md.so") ? "../compiler"
                                                            : nullptr;
  if (!sibling) return nullptr;
  // A library that is already loaded from there is found, not loaded again.
  void* library = load_from(own_directory / sibling, name);
  return library ? library : load_from(own_directory, name);
}

}  // namespace qel

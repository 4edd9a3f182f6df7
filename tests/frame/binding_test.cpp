// How the libraries find each other on disk. The test lays out an installation in a temporary
// folder and runs itself again as a program that lives there, with a decoy first on the search
// path.

#include <dlfcn.h>
#include <errno.h>
#include <gtest/gtest.h>
#include <link.h>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "frame/bind.hpp"
#include "frame/companion.cpp"
#include "kernel_api/function.hpp"
#include "tests/support/refusal.hpp"

namespace qel {
namespace {

namespace fs = std::filesystem;

const fs::path built = QEL_LIBRARY_DIR;

std::string path_of(void* library) {
  return library ? fs::canonical(static_cast<link_map*>(library)->l_name).string() : "";
}

TEST(Binding, is_right_in_an_installation_with_a_decoy) {
  char name[] = "/tmp/qel_binding_XXXXXX";
  const fs::path root = fs::canonical(mkdtemp(name));
  for (const char* folder : {"lib", "nuv", "decoy", "links"}) fs::create_directory(root / folder);
  for (const char* folder : {"lib", "decoy"})
    fs::copy_file("/proc/self/exe", root / folder / "program");
  const fs::path any = built / "libqel_core.so.2";
  for (const char* library : {"lib/libqel_core.so.2", "nuv/libnuv.so.12", "lib/libnuv.so.12",
                              "lib/libzeqt5md.so", "decoy/libqel_avx2.so.2"})
    fs::copy_file(any, root / library);
  fs::copy_file(built / "libqel_avx2.so.2", root / "lib/libqel_avx2.so.2");
  fs::copy_file(built / "libqel_avx2.so.2", root / "decoy/libqel_core.so.2");
  for (const char* file : {"program", "libqel_avx2.so.2"})
    fs::create_symlink(root / "lib" / file, root / "links" / file);
  const std::pair<std::string, std::string> programs[] = {
      {"lib", "Installed"}, {"links", "Installed"}, {"decoy", "Misplaced"}};
  for (const auto& [folder, tests] : programs) {
    const std::string command =
        "cd " + root.string() + " && LD_LIBRARY_PATH=" + (root / "decoy").string() + " " + folder +
        "/program --gtest_also_run_disabled_tests --gtest_filter=" + tests + ".*";
    EXPECT_EQ(std::system(command.c_str()), 0) << folder;
  }
  fs::remove_all(root);
}

TEST(Installed, DISABLED_companions_come_from_their_places) {
  const fs::path root = fs::current_path();
  EXPECT_EQ(path_of(companion_load_hook("libqel_core.so.2")), root / "lib/libqel_core.so.2");
  EXPECT_EQ(path_of(companion_load_hook("libnuv.so.12")), root / "nuv/libnuv.so.12");
  EXPECT_EQ(path_of(companion_load_hook("libzeqt5md.so")), root / "lib/libzeqt5md.so");
  for (const char* name : {"libqel_missing.so", "Libqel_core.so.2", "libm.so.6", ""})
    EXPECT_EQ(companion_load_hook(name), nullptr) << name;
}

#ifndef __SANITIZE_ADDRESS__
TEST(Installed, DISABLED_companions_are_found_where_memory_is_refused) {
  refuses_memory = true;
  void* const found = companion_load_hook("libqel_core.so.2");
  refuses_memory = false;
  EXPECT_NE(found, nullptr);
}
#endif

TEST(Installed, DISABLED_kernel_and_core_library_share_one_state) {
  const fs::path root = fs::current_path();
  const fs::path beside = fs::path(program_invocation_name).replace_filename("libqel_avx2.so.2");
  void* kernels = dlopen(beside.c_str(), RTLD_NOW | RTLD_LOCAL);
  ASSERT_NE(kernels, nullptr) << dlerror();
  fs::current_path("/");  // the relative path leads nowhere now
  const auto count_one =
      reinterpret_cast<void (*)(int64_t)>(dlsym(kernels, "qel__blas_incr_number_jits"));
  count_one(0);
  void* core = dlopen((root / "lib/libqel_core.so.2").c_str(), RTLD_NOW | RTLD_NOLOAD);
  ASSERT_NE(core, nullptr);
  EXPECT_EQ(reinterpret_cast<int64_t (*)()>(dlsym(core, "qel__blas_get_total_jits"))(), 1);
  fs::current_path(root);
}

// Beside this program another library has the name of the kernels.
TEST(Misplaced, DISABLED_library_is_refused) {
  EXPECT_DEATH(library<"libqel_avx2.so.2">(), "serves another processor level");
}

// A caller may compute for the first time when what came later is already destroyed.
TEST(Binding, works_while_the_process_ends) {
  static void* library;
  const auto work = [] {
    reinterpret_cast<void (*)(int64_t)>(dlsym(library, "qel__blas_incr_number_jits"))(0);
  };
  const auto end = [=] {
    std::atexit(work);
    library = dlopen((built / "libqel_avx2.so.2").c_str(), RTLD_NOW);
    std::exit(0);
  };
  ASSERT_EQ(dlopen((built / "libqel_avx2.so.2").c_str(), RTLD_NOW | RTLD_NOLOAD), nullptr);
  EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}

// The threads of the core library go on when everybody has closed it. What a library lacks shows
// when it is loaded, not in the middle of a call, and nobody can change where its calls lead.
TEST(Binding, is_complete_and_lasts) {
  for (const char* name : {"libqel_core.so.2", "libqel_avx2.so.2"}) {
    void* const library = dlopen((built / name).c_str(), RTLD_LAZY | RTLD_LOCAL);
    ASSERT_NE(library, nullptr) << dlerror();
    const ElfW(Dyn)* entry = static_cast<link_map*>(library)->l_ld;
    while (entry->d_tag != DT_FLAGS_1 && entry->d_tag != DT_NULL) ++entry;
    EXPECT_TRUE(entry->d_un.d_val & DF_1_NOW) << name;
    dlclose(library);
    EXPECT_NE(dlopen((built / name).c_str(), RTLD_LAZY | RTLD_NOLOAD), nullptr) << name;
  }
}

TEST(Binding, names_what_is_missing_and_ends_the_process) {
  EXPECT_DEATH((Bound<"libm.so.6", "no_such_function", void()>{}()),
               "cannot bind no_such_function");
  EXPECT_DEATH((Bound<"libqel_none.so", "anything", void()>{}()), "cannot bind libqel_none.so");
}

}  // namespace
}  // namespace qel

# make            builds the libraries into build/lib/
# make install    puts them and their headers into /usr/local, or into PREFIX
# make examples   builds and runs the programs of examples/
# make check      builds everything and runs all tests, plain and under the sanitizers
# make bench      prints the speed of the kernels; FILTER=regex picks some
#
# Each installs what it needs and does not find.

FILTER ?= .
PREFIX ?= /usr/local
# What has to be there, and the package that brings it.
TOOLS := c++:g++ cmake:cmake ninja:ninja-build
HEADERS := gtest/gtest.h:libgtest-dev benchmark/benchmark.h:libbenchmark-dev
# Every time: packages that were installed since bring tests and benchmarks with them.
CONFIGURE := @cmake -S . -G Ninja >/dev/null -B
TEST := ctest --output-on-failure --no-tests=error -j $$(nproc) --test-dir

.PHONY: all install examples check bench tools packages

all: tools
	$(CONFIGURE) build
	ninja -C build libraries

install: all
	cmake --install build --prefix '$(PREFIX)'

examples: tools
	$(CONFIGURE) build
	ninja -C build examples
	@for program in $(basename $(notdir $(wildcard examples/*.cpp))); do \
	    echo && echo "$$program:" && build/examples/$$program || exit; done

check: packages
	$(CONFIGURE) build
	$(CONFIGURE) build-sanitized -DQEL_SANITIZE=address,undefined
	ninja -C build
	ninja -C build-sanitized tests
	$(TEST) build
	$(TEST) build-sanitized

bench: packages
	$(CONFIGURE) build
	ninja -C build qel_bench
	build/bench/qel_bench --benchmark_filter='$(FILTER)'

tools:
	@.ci/packages.sh $(TOOLS)
packages:
	@.ci/packages.sh $(TOOLS) $(HEADERS)

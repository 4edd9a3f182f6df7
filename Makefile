# make         builds the libraries into build/lib/
# make check   installs what is missing, builds, and runs every test, plain and under the sanitizers
# make bench   installs what is missing, builds, and prints the speed of the kernels; FILTER=regex picks some

PACKAGES := g++ cmake ninja-build libgtest-dev libbenchmark-dev
FILTER ?= .
AS_ROOT := $(if $(filter 0,$(shell id -u)),,sudo)
# Every time: packages that were installed since bring tests and benchmarks with them.
CONFIGURE := @cmake -S . -G Ninja >/dev/null -B
TEST := ctest --output-on-failure --no-tests=error -j $$(nproc) --test-dir

.PHONY: all check bench packages

all:
	$(CONFIGURE) build
	ninja -C build libraries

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

packages:
	@missing=$$(for p in $(PACKAGES); do \
	    dpkg-query -W -f='$${Status}' $$p 2>/dev/null | grep -q 'ok installed' || echo $$p; done); \
	if [ -n "$$missing" ]; then \
	    $(AS_ROOT) apt-get update -q && \
	    $(AS_ROOT) env DEBIAN_FRONTEND=noninteractive apt-get install -q -y --no-install-recommends $$missing; fi

# make         builds the libraries into build/lib/
# make check   installs what is missing, builds, and runs every test, plain and under the sanitizers
# make bench   installs what is missing, builds, and prints the speed of the kernels; FILTER=regex picks some

PACKAGES := g++ cmake ninja-build libgtest-dev libbenchmark-dev
FILTER ?= .
AS_ROOT := $(if $(filter 0,$(shell id -u)),,sudo)

.PHONY: all check bench packages build/build.ninja build-sanitized/build.ninja

all: build/build.ninja
	ninja -C build libraries

check: packages build/build.ninja build-sanitized/build.ninja
	ninja -C build
	ninja -C build-sanitized tests
	ctest --test-dir build --output-on-failure -j $$(nproc)
	ctest --test-dir build-sanitized --output-on-failure -j $$(nproc)

bench: packages build/build.ninja
	ninja -C build qel_bench
	build/bench/qel_bench --benchmark_filter='$(FILTER)'

packages:
	@missing=$$(for p in $(PACKAGES); do \
	    dpkg-query -W -f='$${Status}' $$p 2>/dev/null | grep -q 'ok installed' || echo $$p; done); \
	if [ -n "$$missing" ]; then \
	    $(AS_ROOT) apt-get update -q && \
	    $(AS_ROOT) env DEBIAN_FRONTEND=noninteractive apt-get install -q -y --no-install-recommends $$missing; fi

build/build.ninja:
	@test -f $@ || cmake -S . -B build -G Ninja

build-sanitized/build.ninja:
	@test -f $@ || cmake -S . -B build-sanitized -G Ninja -DQEL_SANITIZE=address,undefined

// Sine and cosine transforms of a line. A commit keeps a Transform behind the caller's handle. Its
// `run` goes to Trig (trig.hpp) for types 0 to 3, to Cosine4 (trig4.hpp) for the others; both turn
// the line into waves that the Fourier transforms find (harmonics.hpp).

#include "pde/trig.hpp"

#include <cmath>
#include <cstdio>

#include "core_api/memory.hpp"
#include "pde/handle.hpp"
#include "pde/messages.hpp"
#include "pde/trig4.hpp"

namespace qel::pde {
namespace {

// Transforms one line in place with the method that `type` picks. After make, run only reads the
// members, so threads can share one object if each brings its own work memory.
template <class T>
struct Transform {
  int64_t n, type;
  Trig<T> trig;        // types 0 to 3
  Cosine4<T> cosine4;  // types 4 and 5
  // Room for one run at a time; callers that share the transform pass their own instead.
  void* work;          // of a caller that is alone

  size_t work_bytes() const { return type < 4 ? trig.work_bytes() : cosine4.work_bytes(); }
  dft::Status make(int64_t n, int64_t type, dft::Memory& memory) {
    this->n = n, this->type = type;
    const auto status =
        type < 4 ? trig.make(static_cast<Kind>(type), n, memory) : cosine4.make(n, memory);
    if (status) return status;
    // Comes after make has succeeded, because work_bytes asks the chosen transform, which knows
    // its size only then.
    work = memory.take(work_bytes());
    return work ? dft::ok : dft::no_memory;
  }

  // Results are multiplied by `factor`, and so are the ends that belong to no wave.
  void run(dft::Dir dir, T* f, T factor, bool bare, void* work) const {
    const bool forward = dir == dft::Dir::forward;
    // A bare line of type 3 has no place for node 0, so node k lies at f[k - 1]: in(1) reads f[0]
    // and in(n) reads f[n - 1].
    const int64_t first = type == 3 && bare;  // the place of f[0]
    // Both functions reach the same array. This works because the transforms take all values
    // before they hand out the first result.
    const auto in = [=](int64_t k) { return f[k - first]; };
    const auto out = [=](int64_t k, T value) { f[k - first] = factor * value; };
    if (type == 4) return cosine4.run(work, in, out);
    // The sine transform of the fourth kind from the cosine one: with j replaced by n - 1 - j, the
    // cosine becomes (-1)^k times the sine. Hence the values are read backwards and odd results
    // change sign.
    if (type == 5)
      return cosine4.run(
          work, [=, last = n - 1](int64_t k) { return f[last - k]; },
          [=](int64_t k, T value) { out(k, k % 2 ? -value : value); });
    forward ? trig.forward(work, in, out) : trig.backward(work, in, out);
    // The sine transform hands out nothing for node 0, so the old value would stay. This is done
    // for bare lines too.
    if (type == 0) f[0] = 0;
    if (bare) return;
    // With type 0, f[n] is scaled on the way forward only; the way back leaves it as it is.
    if (type == 2 || (type == 0 && forward)) f[n] = factor * f[n];
    if (type == 3) f[0] = factor * f[0];
  }
};

template <class T>
T usual_tolerance(int64_t n) {
  // Grows with the length: for n = 100 it is 1e-10 in double and 1e-3 in float.
  return T(n) * (sizeof(T) == 8 ? T(1e-12) : T(1e-5));
}

template <class T>
void init(int64_t n, int64_t type, TrigParams* params, T* reals, int64_t* status) {
  set_defaults(n, type, params);
  reals[0] = usual_tolerance<T>(n);
  *status = ok;
}

// One call for a transform that init has described.
template <class T>
struct Call {
  TrigParams& params;
  T* const reals;  // one: what counts as 0 at an end that belongs to no wave
  int64_t* const status;
  // Copied when the call begins, so the checks see what the caller has in `params` at that time.
  // `params` must stay declared before them.
  const int64_t n = params.n, type = params.type;

  // The result is also kept in `params`, where the next commit or transform looks first and
  // refuses to work unless it is ok.
  void end(int64_t result) { *status = params.status = result; }
  void report(int64_t code, const char* text = "") const {
    report_transform(code, params, reals, text);
  }
  void fail(int64_t result, int64_t code, const char* text = "") {
    report(code, text);
    end(result);
  }
  void fail_without_memory() { fail(no_transform, 1001, "there is not enough memory"); }

  bool is_large(T value, int64_t code) const {
    const T size = std::abs(value);
    // A value equal to the tolerance passes, and so does NaN, for which the comparison is false.
    if (!(size > *reals)) return false;
    char text[20];
    std::snprintf(text, sizeof text, "%e", double{size});
    report(code, text);
    return true;
  }
  bool has_large_end(const T* f) const {
    if (type == 2) return is_large(f[n], 307);
    if (type == 3) return is_large(f[0], 309);
    // Both ends are tested before the results are joined, so that a large first end does not hide
    // the report of the second.
    const bool low = is_large(f[0], 302), high = is_large(f[n], 303);
    return low || high;
  }

  void commit(const T* f, void** handle) {
    if (params.status != ok) return fail(out_of_order, 0);
    // Cleared before the other checks: if they fail, a later transform finds no handle. Without
    // `prepares` the handle stays as the caller gave it.
    if (params.prepares) *handle = nullptr;
    if (n < 2) return fail(wrong, 1);
    if (type < 0 || type > 5) return fail(wrong, 3);

    const bool has_ends = type == 0 || type == 2 || type == 3;
    const bool no_tolerance = has_ends && *reals < 0, no_threads = params.threads < 0;
    // Must precede the test of the ends, as any number would exceed a negative tolerance.
    if (no_tolerance) report(300), *reals = usual_tolerance<T>(n);
    const bool large_end = has_ends && !params.bare && has_large_end(f);
    if (no_threads) report(308, "1"), params.threads = 1;
    if (params.prepares && keep<Transform<T>>(handle, n, type)) return fail_without_memory();
    // Repaired parameters count 10 and a large end 1, so both together give 11.
    end(10 * (no_tolerance || no_threads) + large_end);
  }

  void transform(dft::Dir dir, T* f, void** handle) {
    if (params.status != ok) return fail(out_of_order, 5);
    if (type < 0 || type > 5) return fail(wrong, 3);
    const bool forward = dir == dft::Dir::forward;
    // Only the way forward treats n = 0 as a call out of order; the way back reports it below as a
    // wrong length.
    if (forward && n == 0) return fail(out_of_order, 6);
    if (n < 2) return fail(wrong, 1);
    if (!*handle) return fail(out_of_order, 5);
    const auto& made = kept_in<Transform<T>>(*handle);
    // The caller may have changed `params` since the commit, or kept an older handle. Another n
    // would make run reach past the line or the work memory.
    if (made.n != n || made.type != type) return fail(out_of_order, 5);
    // Several threads of the caller may share a transform.
    const bool shared = params.threads > 1;
    // Allocated for each call if threads share the transform, otherwise of size 0. The transforms
    // need the alignment to 64.
    const core::Work<char> own(shared ? made.work_bytes() : 0, 64);
    if (own.refused()) return fail_without_memory();
    // Forward and back multiply by 2n together, which 1 / n and 1 / 2 cancel: for n = 8, 16 / 8 /
    // 2 = 1. Bare transforms leave the 2n to the caller.
    const T factor = params.bare ? 1 : forward ? 1 / T(n) : T(.5);
    made.run(dir, f, factor, params.bare, shared ? own.data : made.work);
    end(ok);
  }
};

void free(void** handle, TrigParams* params, int64_t* status) {
  // Also clears an earlier failure, so the same parameters can be committed again without another
  // init.
  release(handle);
  *status = params->status = ok;
}

}  // namespace
}  // namespace qel::pde

using namespace qel;

// Each name exists twice.
#define ENTRIES(s, T)                                                                         \
  QEL_EXPORT void qel_pdett_avx2##s##init_trig_transform(                                     \
      const int64_t* n, const int64_t* type, TrigParams* params, T* reals, int64_t* status) { \
    pde::init(*n, *type, params, reals, status);                                              \
  }                                                                                           \
  QEL_EXPORT void qel_pdett_avx2##s##commit_trig_transform(                                   \
      T* f, void** handle, TrigParams* params, T* reals, int64_t* status) {                   \
    pde::Call<T>{*params, reals, status}.commit(f, handle);                                   \
  }                                                                                           \
  QEL_EXPORT void qel_pdett_avx2##s##forward_trig_transform(                                  \
      T* f, void** handle, TrigParams* params, T* reals, int64_t* status) {                   \
    pde::Call<T>{*params, reals, status}.transform(dft::Dir::forward, f, handle);             \
  }                                                                                           \
  QEL_EXPORT void qel_pdett_avx2##s##backward_trig_transform(                                 \
      T* f, void** handle, TrigParams* params, T* reals, int64_t* status) {                   \
    pde::Call<T>{*params, reals, status}.transform(dft::Dir::backward, f, handle);            \
  }
ENTRIES(_s_, float)
ENTRIES(_d_, double)
ENTRIES(__s_, float)
ENTRIES(__d_, double)

QEL_EXPORT void qel_pdett_avx2_free_trig_transform(void** handle, TrigParams* params,
                                                   int64_t* status) {
  pde::free(handle, params, status);
}
QEL_EXPORT void qel_pdett_avx2__free_trig_transform(void** handle, TrigParams* params,
                                                    int64_t* status) {
  pde::free(handle, params, status);
}

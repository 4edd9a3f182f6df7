#pragma once

// Exports take everything by address; tests write plain values.

#include <type_traits>

#include "base/export.hpp"

namespace qel::test {

template <class Parameter>
struct Argument {
  Argument(Parameter p) : passed(p) {}
  Parameter passed;
};
template <class Value>
requires std::is_object_v<Value>
struct Argument<const Value*> {
  Argument(Value v) : value(v), passed(&value) {}
  template <class Pointer>
  requires(!std::is_arithmetic_v<Pointer> && std::is_convertible_v<Pointer, const Value*>)
      Argument(Pointer p)
      : passed(p) {}
  Argument(const Argument&) = delete;
  Value value{};
  const Value* passed;
};

// call(qel_blas_avx2_xdaxpy, n, 2.0, x, 1, y, 1)
template <class Result, class... Parameters>
Result call(Result (*function)(Parameters...),
            const std::type_identity_t<Argument<Parameters>>&... given) {
  return function(given.passed...);
}

// An export that is called in this way.
template <class Function>
struct Export;
template <class Result, class... Parameters>
struct Export<Result(Parameters...)> {
  Result (*function)(Parameters...);
  Result operator()(const Argument<Parameters>&... given) const {
    return function(given.passed...);
  }
};

// That of the precision T. Some routines are only there for real numbers.
template <class T, class S, class D, class C = S, class Z = D>
constexpr auto export_for(S* s, D* d, C* c = nullptr, Z* z = nullptr) {
  if constexpr (std::same_as<T, float>) return Export<S>{s};
  if constexpr (std::same_as<T, double>) return Export<D>{d};
  if constexpr (std::same_as<T, ComplexFloat>) return Export<C>{c};
  if constexpr (std::same_as<T, ComplexDouble>) return Export<Z>{z};
}

// One name for a routine in all precisions: after QEL_ROUTINE(axpy, qel_blas_avx2_x, axpy),
// axpy<double>(n, 2.0, x, 1, y, 1) calls qel_blas_avx2_xdaxpy.
#define QEL_ROUTINE(name, before, after) QEL_TWIN_ROUTINE(name, before, after, before, after)
// The same where those for complex numbers have another name, as HER has beside SYR.
#define QEL_TWIN_ROUTINE(name, before, after, complex_before, complex_after)              \
  template <class T>                                                                      \
  constexpr auto name =                                                                   \
      export_for<T>(before##s##after, before##d##after, complex_before##c##complex_after, \
                    complex_before##z##complex_after);
#define QEL_REAL_ROUTINE(name, before, after) \
  template <class T>                          \
  constexpr auto name = export_for<T>(before##s##after, before##d##after);
#define QEL_COMPLEX_ROUTINE(name, before, after) \
  template <class T>                             \
  constexpr auto name = export_for<Real<T>>(before##c##after, before##z##after);

}  // namespace qel::test

// Exceptions cannot pass through a C library. Procedures that one calls keep them; who has called the library throws
// them on.
#pragma once

#include <exception>
#include <utility>

class KeptException {
 public:
  template <class Step>
  bool Run(Step&& step) noexcept {
    try {
      step();
      return true;
    } catch (...) {
      exception_ = std::current_exception();
      return false;
    }
  }
  void ThrowOn() {
    if (exception_) std::rethrow_exception(std::exchange(exception_, nullptr));
  }

 private:
  std::exception_ptr exception_;
};

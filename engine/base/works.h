// Whether an action works, where nobody can be told why not, as in destructors. What callers' procedures throw ends
// here, too, which StatusOf lets through.
#pragma once

template <class Action>
bool Works(Action&& action) noexcept {
  try {
    action();
    return true;
  } catch (...) {
    return false;
  }
}

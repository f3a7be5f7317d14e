// Arrays of the engine as vectors and back: boxes, matrices, ranges, lists of names. Most are of numbers, which keep
// the precision of a float.
//
//   std::vector<double> const range = QorArrayToDoubleVector(Qor::GetByKey(dictionary, "Range"));
//   SetQorDictDoubleArray(dictionary, "Range", {0, 1});
#pragma once

#include <type_traits>
#include <vector>

#include "engine/api/qor.h"
#include "framework/scope_guard.h"
#include "framework/strings.h"

// ---- Numbers --------------------------------------------------------------------------------------------------------

std::vector<double> QorArrayToDoubleVector(QorObj array);
void SetQorDictDoubleArray(QorObj dictionary, char const* key, std::vector<double> const& numbers);

QorObj NewQorRealFromDouble(QorDoc store, double value);

// "[ 0.9505, 1, 1.089 ]"
WString QorNumberArrayToString(QorObj array);
WString QorNameArrayToString(QorObj array);
WString QorNameToWString(QorObj name);
WString DoubleVectorToString(std::vector<double> const& numbers);

// ---- Anything: `read` makes an element of an item, `make` an item of a store and an element -------------------------

template <class Read>
auto QorArrayToVector(QorObj array, Read&& read) {
  std::vector<std::decay_t<decltype(read(array))>> elements;
  for (int32_t i = 0; i < Qor::CountItems(array); ++i) elements.push_back(read(Qor::GetItem(array, i)));
  return elements;
}

// The array then holds these elements only.
template <class T, class Make>
void VectorToQorArray(std::vector<T> const& elements, QorObj array, Make&& make) {
  QorDoc const store = Qor::GetStore(array);
  int32_t const count = int32_t(elements.size());
  for (int32_t i = 0; i < count; ++i) Qor::PutItem(array, i, make(store, elements[size_t(i)]));
  for (int32_t last = Qor::CountItems(array) - 1; last >= count; --last) Qor::RemoveItemAt(array, last);
}

template <class T, class Make>
QorObj NewQorArrayFromVector(QorDoc store, std::vector<T> const& elements, Make&& make) {
  QorObj const array = Qor::NewArray(store, false, int32_t(elements.size()));
  ScopeGuard destroy([&] { Qor::Destroy(array); });
  VectorToQorArray(elements, array, make);
  destroy.Dismiss();
  return array;
}

// An array that is there already stays the same object.
template <class T, class Make>
void SetQorDictArrayFromVector(QorObj dictionary, char const* key, std::vector<T> const& elements, Make&& make) {
  QorObj const array = Qor::GetByKey(dictionary, key);
  if (Qor::TypeOf(array) == ObjectType::Array) return VectorToQorArray(elements, array, make);
  Qor::PutByKey(dictionary, key, NewQorArrayFromVector(Qor::GetStore(dictionary), elements, make));
}

// What the exported vectors do with a std::vector. All checks come before any change.
#pragma once

#include <algorithm>
#include <boost/shared_ptr.hpp>

#include "interop/boundary.h"

// How an element given by the caller is stored.
template <class T>
struct Stored {
  static T const& From(T const& item) { return item; }
};

// A pointer's object is never the caller's own.
template <class T>
struct Stored<boost::shared_ptr<T>> {
  static boost::shared_ptr<T> From(T const& item) { return boost::shared_ptr<T>(Copy(item)); }
};

template <class T>
size_t CheckedItem(std::vector<T> const& vector, int32_t index) {
  if (index < 0 || size_t(index) >= vector.size()) throw BadPosition("index");
  return size_t(index);
}

template <class T>
typename std::vector<T>::iterator CheckedPosition(std::vector<T>& vector, int32_t index) {
  if (index < 0 || size_t(index) > vector.size()) throw BadPosition("index");
  return vector.begin() + index;
}

template <class T>
void CheckRange(std::vector<T> const& vector, int32_t index, int32_t count) {
  if (index < 0) throw BadPosition("index");
  if (count < 0) throw BadPosition("count");
  if (size_t(index) + size_t(count) > vector.size()) throw BadRange("invalid range");
}

template <class T>
std::unique_ptr<std::vector<T>> NewVector(int32_t capacity) {
  if (capacity < 0) throw BadPosition("capacity");
  auto vector = std::make_unique<std::vector<T>>();
  vector->reserve(size_t(capacity));
  return vector;
}

// A new copy of an element of a pointer vector; null for an empty one.
template <class T>
std::unique_ptr<T> CopyItem(std::vector<boost::shared_ptr<T>> const& vector, int32_t index) {
  boost::shared_ptr<T> const item = vector[CheckedItem(vector, index)];
  return item ? Copy(*item) : nullptr;
}

template <class T, class Item>
void SetItem(std::vector<T>& vector, int32_t index, Item const& item) {
  size_t const at = CheckedItem(vector, index);
  vector[at] = Stored<T>::From(item);
}

template <class T, class Item>
void Insert(std::vector<T>& vector, int32_t index, Item const& item) {
  auto const position = CheckedPosition(vector, index);
  vector.insert(position, Stored<T>::From(item));
}

// `values` may be the vector itself.
template <class T>
void InsertRange(std::vector<T>& vector, int32_t index, std::vector<T> const& values) {
  if (&values == &vector) return InsertRange(vector, index, std::vector<T>(values));
  auto const position = CheckedPosition(vector, index);
  vector.insert(position, values.begin(), values.end());
}

template <class T>
void AddRange(std::vector<T>& vector, std::vector<T> const& values) {
  if (&values == &vector) return AddRange(vector, std::vector<T>(values));
  vector.insert(vector.end(), values.begin(), values.end());
}

template <class T>
void SetRange(std::vector<T>& vector, int32_t index, std::vector<T> const& values) {
  if (index < 0 || size_t(index) + values.size() > vector.size()) throw BadPosition("index");
  if (&values != &vector) std::copy(values.begin(), values.end(), vector.begin() + index);
}

template <class T>
std::vector<T>* GetRange(std::vector<T> const& vector, int32_t index, int32_t count) {
  CheckRange(vector, index, count);
  return new std::vector<T>(vector.begin() + index, vector.begin() + index + count);
}

template <class T>
void RemoveRange(std::vector<T>& vector, int32_t index, int32_t count) {
  CheckRange(vector, index, count);
  vector.erase(vector.begin() + index, vector.begin() + index + count);
}

template <class T>
void Reverse(std::vector<T>& vector, int32_t index, int32_t count) {
  CheckRange(vector, index, count);
  std::reverse(vector.begin() + index, vector.begin() + index + count);
}

template <class T, class Item>
std::vector<T>* Repeat(Item const& item, int32_t count) {
  if (count < 0) throw BadPosition("count");
  return new std::vector<T>(size_t(count), Stored<T>::From(item));
}

template <class T>
void* GetBase(std::vector<T> const& vector) {
  return const_cast<T*>(vector.data());
}
inline void* GetBase(std::vector<bool> const&) {
  throw std::runtime_error("can't get a base address for a bool vector");
}

// Things in a row, as a vector has them, but the first ones come and go as fast as the last ones, and those between
// move no more than half of the others. They are moved byte by byte, which references and numbers bear.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <memory>
#include <utility>

template <class T>
class TwoEndedVector {
 public:
  using value_type = T;
  using iterator = T*;
  using const_iterator = T const*;

  TwoEndedVector() = default;
  TwoEndedVector(TwoEndedVector const& other) : TwoEndedVector() {
    Resettle(other.size(), 0);
    for (T const& item : other) push_back(item);
  }
  TwoEndedVector(TwoEndedVector&& other) noexcept { swap(other); }
  TwoEndedVector& operator=(TwoEndedVector other) noexcept {
    swap(other);
    return *this;
  }
  ~TwoEndedVector() {
    clear();
    std::allocator<T>().deallocate(room_, roomSize_);
  }

  size_t size() const { return static_cast<size_t>(end_ - begin_); }
  bool empty() const { return begin_ == end_; }
  iterator begin() { return begin_; }
  iterator end() { return end_; }
  const_iterator begin() const { return begin_; }
  const_iterator end() const { return end_; }
  T& operator[](size_t index) { return begin_[index]; }
  T const& operator[](size_t index) const { return begin_[index]; }
  T& back() { return end_[-1]; }
  T const& back() const { return end_[-1]; }
  friend bool operator==(TwoEndedVector const& a, TwoEndedVector const& b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end());
  }

  void push_back(T item) { insert(end_, std::move(item)); }

  iterator insert(const_iterator place, T item) {
    size_t const index = static_cast<size_t>(place - begin_);
    bool const isNearFront = index < size() / 2;
    if (isNearFront ? begin_ == room_ : end_ == room_ + roomSize_) {
      size_t const more = std::max<size_t>(size(), 3);
      Resettle(size() + more, isNearFront ? more : 0);
    }
    if (isNearFront) {
      Shift(begin_, begin_ + index, begin_ - 1);
      begin_--;
    } else {
      Shift(begin_ + index, end_, begin_ + index + 1);
      end_++;
    }
    return new (begin_ + index) T(std::move(item));
  }

  void erase(const_iterator first, const_iterator last) {
    size_t const index = static_cast<size_t>(first - begin_), count = static_cast<size_t>(last - first);
    std::destroy(begin_ + index, begin_ + index + count);
    if (index < size() - index - count) {
      Shift(begin_, begin_ + index, begin_ + count);
      begin_ += count;
    } else {
      Shift(begin_ + index + count, end_, begin_ + index);
      end_ -= count;
    }
  }
  void erase(const_iterator place) { erase(place, place + 1); }
  void clear() { erase(begin_, end_); }

  void swap(TwoEndedVector& other) noexcept {
    std::swap(room_, other.room_);
    std::swap(roomSize_, other.roomSize_);
    std::swap(begin_, other.begin_);
    std::swap(end_, other.end_);
  }

 private:
  static void Shift(T* first, T* last, T* to) {
    if (first != last) std::memmove(static_cast<void*>(to), first, static_cast<size_t>(last - first) * sizeof(T));
  }

  // Moves all to new room, so far behind its beginning.
  void Resettle(size_t roomSize, size_t before) {
    if (!roomSize) return;
    T* const room = std::allocator<T>().allocate(roomSize);
    size_t const count = size();
    Shift(begin_, end_, room + before);
    std::allocator<T>().deallocate(room_, roomSize_);
    room_ = room;
    roomSize_ = roomSize;
    begin_ = room + before;
    end_ = begin_ + count;
  }

  T* room_ = nullptr;
  size_t roomSize_ = 0;
  T *begin_ = nullptr, *end_ = nullptr;
};

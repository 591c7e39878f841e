// A bounding box that is computed when it is first asked for, by several threads at once if need be.
#pragma once

#include <atomic>

#include "mathdef/krboundingbox.h"

namespace cadcam {

template <class T>
class krCachedBox {
 public:
  krCachedBox() = default;
  krCachedBox(const krCachedBox& other) noexcept { *this = other; }
  krCachedBox& operator=(const krCachedBox& other) noexcept {
    other.state_ == State::Valid ? Set(other.box_) : Reset();
    return *this;
  }

  void Reset() noexcept { state_ = State::Unknown; }
  void Set(const kr3dBoundingBox<T>& box) noexcept {
    box_ = box;
    state_ = State::Valid;
  }
  // The box that was set, or else the one that compute() returns.
  template <class Function>
  kr3dBoundingBox<T> Get(Function&& compute) const {
    if (state_ == State::Valid) return box_;
    const kr3dBoundingBox<T> box = compute();
    State expected = State::Unknown;
    if (state_.compare_exchange_strong(expected, State::Writing)) {
      box_ = box;
      state_ = State::Valid;
    }
    return box;
  }

 private:
  enum class State { Unknown, Writing, Valid };
  mutable kr3dBoundingBox<T> box_;
  mutable std::atomic<State> state_{State::Unknown};
};

}  // namespace cadcam

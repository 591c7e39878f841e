// The arrays of a mesh, copied on write.
//
// A copy shares the elements until one side changes them. It is a real copy at once when others may change
// the elements behind its back: owners outside who hold the same vector on purpose, or callers who were
// handed a writable reference. Reading and copying through const is safe from many threads at once.
#pragma once

#include <atomic>
#include <utility>
#include <vector>

#include "misc/krautopointer.h"
#include "platform/os/largepages.h"

namespace cadcam {

template <class Element>
class krSharedVector {
 public:
  using Vector = std::vector<Element>;
  using Pointer = misc::krAutoPointer<Vector>;

  krSharedVector() : krSharedVector(Vector()) {}
  explicit krSharedVector(Vector elements) : data_(misc::MakeAutoPointer<Vector>(std::move(elements))) {}
  // All who hold the vector see each other's changes. An empty pointer raises when the elements are read.
  explicit krSharedVector(const Pointer& data) : data_(data), access_(Access::Outside) {}
  krSharedVector(const krSharedVector& other)
      : data_(other.IsPrivate() ? other.data_ : misc::MakeAutoPointer<Vector>(os::CopyLarge(other.Get()))) {}
  // The other one can only be assigned or destroyed afterwards.
  krSharedVector(krSharedVector&& other) noexcept
      : data_(std::move(other.data_)), access_(other.access_.load()) {}
  krSharedVector& operator=(krSharedVector other) noexcept {
    data_ = std::move(other.data_);
    access_ = other.access_.load();
    return *this;
  }

  const Vector& Get() const { return *data_; }
  // For changes that end before the next copy is made.
  Vector& Change() {
    if (IsPrivate() && data_.GetRefCount() > 1) *this = krSharedVector(os::CopyLarge(Get()));
    return *data_;
  }
  // For callers who may keep the reference. It stays valid until this object gets other elements.
  Vector& HandOut() {
    Vector& elements = Change();
    access_ = Access::HandedOut;
    return elements;
  }
  // An empty vector to fill with new elements; owners outside see them.
  Vector& StartAnew() {
    if (IsPrivate() && data_.GetRefCount() > 1) *this = krSharedVector();
    data_->clear();
    return *data_;
  }

 private:
  enum class Access { Private, Outside, HandedOut };

  // True when nobody but copies of this object can reach the elements.
  bool IsPrivate() const {
    if (access_ == Access::Outside && data_.GetRefCount() == 1) access_ = Access::Private;
    return access_ == Access::Private;
  }

  Pointer data_;
  mutable std::atomic<Access> access_{Access::Private};
};

}  // namespace cadcam

// A value that its copies share until one of them changes. Reading and copying through const is safe from
// many threads at once; a value is changed by one thread at a time.
#pragma once

#include "misc/krautopointer.h"

namespace misc {

template <class T>
class krSharedValue {
 public:
  krSharedValue() : data_(MakeAutoPointer<T>()) {}
  explicit krSharedValue(const T& value) : data_(MakeAutoPointer<T>(value)) {}
  // Moving copies, too: no value is ever without its data.
  krSharedValue(const krSharedValue&) = default;
  krSharedValue& operator=(const krSharedValue&) = default;

  const T& operator*() const { return *data_; }
  const T* operator->() const { return data_.GetChecked(); }
  // For changes that end before the next copy is made.
  T& Change() {
    if (data_.GetRefCount() > 1) data_ = MakeAutoPointer<T>(**this);
    return *data_;
  }

 private:
  krAutoPointer<T> data_;
};

}  // namespace misc

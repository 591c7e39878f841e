// The library's shared owning pointer.
//
// Several krAutoPointers share one control block that counts them; the last one destroys the object. Copies
// and releases may happen on several threads at once; the object itself needs its own protection.
#pragma once

#include <atomic>
#include <concepts>
#include <cstdint>
#include <memory>
#include <new>
#include <utility>

#include "platform/os/krexport.h"

namespace misc {

// The shared control block; its derived classes say how the object is destroyed.
class KR_EXPORT autoPtrData {
 public:
  autoPtrData() = default;
  autoPtrData(const autoPtrData&) = delete;
  autoPtrData& operator=(const autoPtrData&) = delete;
  virtual ~autoPtrData();

  void AddReference() noexcept { count_.fetch_add(1, std::memory_order_relaxed); }
  // The last release destroys the object, unless it was disowned, and the block.
  void Release() noexcept {
    if (count_.fetch_sub(1, std::memory_order_acq_rel) != 1) return;
    if (owns_.load(std::memory_order_relaxed)) Destroy();
    delete this;
  }
  // The object outlives the block from now on.
  virtual void Disown() { owns_.store(false, std::memory_order_relaxed); }
  // Who finds itself the last owner also sees all that the others did before they let go.
  uint32_t GetCount() const noexcept { return count_.load(std::memory_order_acquire); }

 protected:
  virtual void Destroy() noexcept = 0;

 private:
  std::atomic<uint32_t> count_{1};
  std::atomic<bool> owns_{true};
};

namespace detail_ {

[[noreturn]] KR_EXPORT void ThrowNullAccess();
[[noreturn]] KR_EXPORT void ThrowInseparable();

template <class T>
class pointerDeleter final : public autoPtrData {
 public:
  explicit pointerDeleter(T* object) : object_(object) {}

 private:
  void Destroy() noexcept override { delete object_; }
  T* object_;
};

template <class T, class F>
class customDeleter final : public autoPtrData {
 public:
  customDeleter(T* object, F function) : function_(std::move(function)), object_(object) {}

 private:
  void Destroy() noexcept override { function_(object_); }
  F function_;
  T* object_;
};

// The object lives inside its control block: one allocation for both.
template <class T>
class inplaceObject final : public autoPtrData {
 public:
  template <class... Args>
  explicit inplaceObject(Args&&... args) {
    new (&storage_) T(std::forward<Args>(args)...);
  }
  T* Get() noexcept { return std::launder(reinterpret_cast<T*>(&storage_)); }
  void Disown() override { ThrowInseparable(); }

 private:
  void Destroy() noexcept override { Get()->~T(); }
  alignas(T) unsigned char storage_[sizeof(T)];
};

}  // namespace detail_

template <class T>
class krAutoPointer {
 public:
  krAutoPointer() = default;
  krAutoPointer(std::nullptr_t) {}

  // Takes over the object. If the control block can't be allocated, the object is destroyed.
  explicit krAutoPointer(T* object) {
    if (!object) return;
    std::unique_ptr<T> guard(object);
    data_ = new detail_::pointerDeleter<T>(object);
    object_ = guard.release();
  }
  // The function destroys the object instead of delete.
  template <class F>
  krAutoPointer(T* object, F function) {
    if (!object) return;
    try {
      data_ = new detail_::customDeleter<T, F>(object, function);
    } catch (...) {
      function(object);
      throw;
    }
    object_ = object;
  }

  krAutoPointer(const krAutoPointer& other) noexcept : data_(other.data_), object_(other.object_) {
    if (data_) data_->AddReference();
  }
  krAutoPointer(krAutoPointer&& other) noexcept
      : data_(std::exchange(other.data_, nullptr)), object_(std::exchange(other.object_, nullptr)) {}
  template <class U>
    requires std::convertible_to<U*, T*>
  krAutoPointer(const krAutoPointer<U>& other) noexcept : data_(other.data_), object_(other.object_) {
    if (data_) data_->AddReference();
  }
  template <class U>
    requires std::convertible_to<U*, T*>
  krAutoPointer(krAutoPointer<U>&& other) noexcept
      : data_(std::exchange(other.data_, nullptr)), object_(std::exchange(other.object_, nullptr)) {}

  // Takes the new reference before it drops the old one, so p = p->next is safe.
  krAutoPointer& operator=(krAutoPointer other) noexcept {
    std::swap(data_, other.data_);
    std::swap(object_, other.object_);
    return *this;
  }
  ~krAutoPointer() {
    if (data_) data_->Release();
  }

  bool IsSet() const noexcept { return object_ != nullptr; }
  explicit operator bool() const noexcept { return IsSet(); }

  // The object; an empty pointer raises "Accessing KR_NULL pointer".
  T* GetChecked() const {
    if (!object_) detail_::ThrowNullAccess();
    return object_;
  }
  T* operator->() const { return GetChecked(); }
  T& operator*() const { return *GetChecked(); }
  // The object, or null.
  T* Get() const noexcept { return object_; }

  // The object survives its last owner. Raises for an empty pointer, and for one from MakeAutoPointer.
  T* ResetOwnership() {
    GetChecked();
    data_->Disown();
    return object_;
  }
  uint32_t GetRefCount() const noexcept { return data_ ? data_->GetCount() : 0; }

  // The same object seen as another type; empty when it is none. The owners are shared.
  template <class U>
  krAutoPointer<U> DynamicCast() const noexcept {
    krAutoPointer<U> result;
    if (U* object = dynamic_cast<U*>(object_)) {
      data_->AddReference();
      result.data_ = data_;
      result.object_ = object;
    }
    return result;
  }

 private:
  template <class U>
  friend class krAutoPointer;
  template <class U, class... Args>
  friend krAutoPointer<U> MakeAutoPointer(Args&&... args);

  autoPtrData* data_ = nullptr;
  T* object_ = nullptr;
};

// Makes an object and its control block in one allocation.
template <class T, class... Args>
krAutoPointer<T> MakeAutoPointer(Args&&... args) {
  auto* data = new detail_::inplaceObject<T>(std::forward<Args>(args)...);
  krAutoPointer<T> result;
  result.data_ = data;
  result.object_ = data->Get();
  return result;
}

}  // namespace misc

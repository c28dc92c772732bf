// Direct3D's objects, which count who holds them.
#pragma once

#include <d3d11_1.h>
#include <dxgi1_2.h>

#include <utility>

namespace gpu {

// From then on nothing is asked of the system's libraries: the process ends, and their threads are gone.
void leaveDriver();
bool hasLeftDriver();

template <class T>
class Ref {
 public:
  Ref() = default;
  Ref(const Ref& other) : object_(other.object_) {
    if (object_) object_->AddRef();
  }
  Ref(Ref&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  Ref& operator=(Ref other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }
  ~Ref() {
    if (object_ && !hasLeftDriver()) object_->Release();
  }
  T* get() const { return object_; }
  T* operator->() const { return object_; }
  explicit operator bool() const { return object_ != nullptr; }
  // For calls that hand one out.
  T** out() {
    *this = {};
    return &object_;
  }
  // Another side of it; none when it lacks that.
  template <class Other>
  Ref<Other> as() const {
    Ref<Other> other;
    if (object_) object_->QueryInterface(__uuidof(Other), reinterpret_cast<void**>(other.out()));
    return other;
  }

 private:
  T* object_ = nullptr;
};

}  // namespace gpu

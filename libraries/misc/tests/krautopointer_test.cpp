/*
 * Checks how the counted pointer shares, hands over and ends the ownership of an object. Base
 * counts its destructions in a static member that the fixture resets before each test, so the
 * tests see when an object goes and not just that it does. The cases cover casts, null pointers,
 * custom deleters and use from several threads.
 */
#include "misc/krautopointer.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "misc/krexception.h"

namespace {

using misc::krAutoPointer;

// The member next lets objects own each other as a list.
struct Base {
  virtual ~Base() { ++destroyed; }
  krAutoPointer<Base> next;
  static inline int destroyed = 0;
};
struct Derived : Base {};
struct Other : Base {};

class AutoPointer : public testing::Test {
 protected:
  AutoPointer() { Base::destroyed = 0; }
};

TEST_F(AutoPointer, TheLastOwnerDestroysTheObject) {
  krAutoPointer<Base> first(new Derived);
  {
    krAutoPointer<const Base> second = first;
    // The move hands over first's share, so the count stays at 2, for second and third.
    krAutoPointer<Base> third = std::move(first);
    EXPECT_FALSE(first);
    EXPECT_EQ(second.GetRefCount(), 2u);
    // Assigning a pointer to itself must neither release the object nor add an owner.
    third = *&third;
    EXPECT_EQ(second.GetRefCount(), 2u);
    first = third;
    EXPECT_TRUE(third.DynamicCast<Derived>().IsSet());
    EXPECT_FALSE(third.DynamicCast<Other>().IsSet());
  }
  EXPECT_EQ(first.GetRefCount(), 1u);
  EXPECT_EQ(Base::destroyed, 0);
  first = nullptr;
  EXPECT_EQ(Base::destroyed, 1);
}

TEST_F(AutoPointer, AListCanBeWalkedByItsOnlyOwner) {
  krAutoPointer<Base> list(new Base);
  list->next = krAutoPointer<Base>(new Derived);
  Base* last = list->next.Get();
  // The right side lives inside the object that the assignment destroys. The new object must gain
  // its owner before the old one is released, or next would be gone too early.
  list = list->next;
  EXPECT_EQ(list.Get(), last);
  EXPECT_EQ(Base::destroyed, 1);
}

TEST_F(AutoPointer, EmptyPointersRaise) {
  const krAutoPointer<Base> empty(static_cast<Base*>(nullptr));
  EXPECT_EQ(empty.GetRefCount(), 0u);
  try {
    // The access itself raises, before anything is assigned.
    empty->next = nullptr;
    FAIL();
  } catch (const misc::krException& error) {
    EXPECT_EQ(error.GetMessage(), L"Accessing KR_NULL pointer");
  }
}

TEST_F(AutoPointer, AnObjectCanOutliveItsOwners) {
  // The temporary gives the object up, so its end destroys nothing and the caller has to delete
  // it.
  Base* object = krAutoPointer<Base>(new Base).ResetOwnership();
  EXPECT_EQ(Base::destroyed, 0);
  delete object;

  krAutoPointer<Base> together = misc::MakeAutoPointer<Derived>();
  // An object from MakeAutoPointer can't be given up this way. After the exception the pointer
  // still owns it, and clearing it brings the count from 1 to 2.
  EXPECT_THROW(together.ResetOwnership(), misc::krException);
  together = nullptr;
  EXPECT_EQ(Base::destroyed, 2);
}

TEST_F(AutoPointer, TheGivenFunctionDestroysTheObject) {
  int calls = 0, object = 0;
  {
    // The object is a local variable, which delete must never get. The function has to run once,
    // with this address, when the last of both owners ends.
    const krAutoPointer<int> first(&object, [&](int* given) { calls += given == &object; });
    const krAutoPointer<int> second = first;
  }
  EXPECT_EQ(calls, 1);
}

TEST_F(AutoPointer, ThreadsMayCopyAndRelease) {
  const krAutoPointer<Base> shared(new Base);
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      // 800000 copies are made and dropped across the threads. A single lost update would leave a
      // wrong count or destroy the object early.
      for (int n = 0; n < 200000; ++n) krAutoPointer<Base> copy = shared;
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(shared.GetRefCount(), 1u);
  EXPECT_EQ(Base::destroyed, 0);
}

}  // namespace

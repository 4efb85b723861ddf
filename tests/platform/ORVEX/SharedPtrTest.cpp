/*
 * Follows one object's reference count through shared pointers that add a reference, take one
 * over, copy to a base type and move. The object counts itself in living, so its destruction can
 * be seen after the last pointer is gone.
 */
#include <gtest/gtest.h>

#include "QORPolyRefCounted.h"
#include "QORSharedPtr.h"

namespace {

struct Counted : QORPolyRefCounted {
  explicit Counted(int& living_) : living(living_) { ++living; }
  ~Counted() override { --living; }
  int& living;
};

TEST(SharedPtr, HoldsAndHandsOverReferences) {
  int living = 0;
  Counted* raw = new Counted(living);
  {
    zul::SharedPtr<Counted> added(raw);  // one for the maker, one for the pointer
    EXPECT_EQ(raw->GetRefCount(), 2u);
    // Attach takes over the reference the maker got from new, so the count stays at 2.
    auto attached = zul::SharedPtr<Counted>::Attach(raw);
    EXPECT_EQ(raw->GetRefCount(), 2u);
    zul::SharedPtr<QORPolyRefCounted> base = attached;
    EXPECT_EQ(raw->GetRefCount(), 3u);
    const auto& same = attached;
    attached = same;
    // added drops its own reference and takes the one from attached, which leaves added and base:
    // 3 - 1 = 2.
    added = std::move(attached);
    EXPECT_EQ(raw->GetRefCount(), 2u);
    EXPECT_EQ(living, 1);
  }
  EXPECT_EQ(living, 0);
}

}  // namespace

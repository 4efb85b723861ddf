/*
 * Narrows a mixed list of interferences to one kind and hands each out under its concrete class,
 * so that callers need no cast. The kind is the class's own Type constant, by which the underlying
 * view picks what it shows; counting and skipping are left to that view.
 */
#pragma once

#include "QORPolyACMInterf.h"
#include "QORPolyClashInterf.h"
#include "QORPolyClearanceInterf.h"
#include "QORPolyCollisionInterf.h"
#include "QORPolyTypedInterferenceList.h"

/// A QORPolyTypedInterferenceList that gives its interferences as what they are:
///
///     const QORPolyClashInterfList clashes(interferences);
///     for (auto clash = clashes.GetIterator(); !clash.End(); ++clash)
///       use((*clash)->GetIntersectionVolume());
template <class Interference>
class QORPolyInterfListOf : public QORPolyRefCounted {
 public:
  class Iterator : public QORPolyTypedInterferenceList::TypedIterator {
   public:
    using TypedIterator::TypedIterator;
    Iterator& operator++() { return static_cast<Iterator&>(TypedIterator::operator++()); }
    // The cast is unchecked and relies on the walk stopping only where GetInterferenceType()
    // equals Interference::Type. Do not call it once End() is true.
    Interference* operator*() const { return static_cast<Interference*>(TypedIterator::operator*()); }
  };

  explicit QORPolyInterfListOf(const QORPolyInterferenceList& list) : _list(list, Interference::Type) {}

  virtual Iterator GetIterator() const { return Iterator(_list); }
  int Size() const { return _list.Size(); }

 private:
  QORPolyTypedInterferenceList _list;
};

using QORPolyClashInterfList = QORPolyInterfListOf<QORPolyClashInterf>;
using QORPolyContactInterfList = QORPolyInterfListOf<QORPolyContactInterf>;
using QORPolyClearanceInterfList = QORPolyInterfListOf<QORPolyClearanceInterf>;
using QORPolyCollisionInterfList = QORPolyInterfListOf<QORPolyCollisionInterf>;
using QORPolyACMInterfList = QORPolyInterfListOf<QORPolyACMInterf>;

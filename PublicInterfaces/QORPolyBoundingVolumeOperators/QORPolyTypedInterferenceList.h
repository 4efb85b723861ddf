#pragma once

#include "QORPolyACMInterf.h"
#include "QORPolyClashInterf.h"
#include "QORPolyClearanceInterf.h"
#include "QORPolyCollisionInterf.h"
#include "QORPolyInterferenceList.h"

/// The interferences of one kind in a list, which lives as long as this view of it:
///
///     const QORPolyClashInterfList clashes(list);
///     for (auto clash = clashes.GetIterator(); !clash.End(); ++clash) use((*clash).GetIntersectionVolume());
template <class Interference>
class QORPolyTypedInterferenceList : public QORPolyRefCounted {
 public:
  class Iterator : public QORPolyInterferenceList::Iterator {
   public:
    explicit Iterator(const QORPolyInterferenceList& list)
        : QORPolyInterferenceList::Iterator(list, Interference::Type) {}
    Interference& operator*() const {
      return static_cast<Interference&>(QORPolyInterferenceList::Iterator::operator*());
    }
  };

  explicit QORPolyTypedInterferenceList(zul::SharedPtr<QORPolyInterferenceList> list)
      : _list(std::move(list)) {}

  Iterator GetIterator() const { return Iterator(*_list); }
  int Size() const {
    int size = 0;
    for (Iterator i = GetIterator(); !i.End(); ++i) ++size;
    return size;
  }

 private:
  zul::SharedPtr<QORPolyInterferenceList> _list;
};

using QORPolyClashInterfList = QORPolyTypedInterferenceList<QORPolyClashInterf>;
using QORPolyContactInterfList = QORPolyTypedInterferenceList<QORPolyContactInterf>;
using QORPolyClearanceInterfList = QORPolyTypedInterferenceList<QORPolyClearanceInterf>;
using QORPolyCollisionInterfList = QORPolyTypedInterferenceList<QORPolyCollisionInterf>;
using QORPolyACMInterfList = QORPolyTypedInterferenceList<QORPolyACMInterf>;

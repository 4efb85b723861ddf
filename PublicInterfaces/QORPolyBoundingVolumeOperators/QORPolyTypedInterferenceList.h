#pragma once

#include "QORPolyInterferenceList.h"

/// The interferences of one kind in a list, on which this view holds a reference.
class QOR_EXPORT QORPolyTypedInterferenceList {
 public:
  /// Walk over them. The list has to outlive it.
  class TypedIterator {
   public:
    explicit TypedIterator(const QORPolyTypedInterferenceList& list) : _all(*list._list), _type(list._type) {
      GoToNextTypedInterf();
    }
    void Begin() {
      _all.Begin();
      GoToNextTypedInterf();
    }
    bool End() const { return _all.End(); }
    TypedIterator& operator++() {
      ++_all;
      GoToNextTypedInterf();
      return *this;
    }
    QORIPolyInterference* operator*() const { return *_all; }

   private:
    void GoToNextTypedInterf() {
      while (!_all.End() && (*_all)->GetInterferenceType() != _type) ++_all;
    }

    QORPolyInterferenceList::Iterator _all;
    QORIPolyInterference::InterferenceType _type;
  };

  QORPolyTypedInterferenceList(const QORPolyInterferenceList& list,
                               QORIPolyInterference::InterferenceType type)
      : _list(&list), _type(type), _size(GetNbTypedInterferences()) {}

  /// How many there were when the view was made; walks also find those that came later.
  int Size() const { return _size; }
  TypedIterator GetTypedIterator() const { return TypedIterator(*this); }

 private:
  int GetNbTypedInterferences() const {
    int count = 0;
    for (TypedIterator i(*this); !i.End(); ++i) ++count;
    return count;
  }

  zul::SharedPtr<const QORPolyInterferenceList> _list;
  QORIPolyInterference::InterferenceType _type;
  int _size;
};

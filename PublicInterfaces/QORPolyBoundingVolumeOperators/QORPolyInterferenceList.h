#pragma once

#include <memory>
#include <vector>

#include "QORIPolyInterference.h"

/// The interferences that an operator found. It owns them; none is null.
class QOR_EXPORT QORPolyInterferenceList : public QORPolyRefCounted {
 public:
  /// Negative when the first comes before the second, positive when it comes after it.
  using Comparison = int (*)(const QORIPolyInterference* first, const QORIPolyInterference* second);
  class Iterator;

  QORPolyInterferenceList() = default;
  QORPolyInterferenceList(const QORPolyInterferenceList&) = delete;
  QORPolyInterferenceList& operator=(const QORPolyInterferenceList&) = delete;

  /// Null is ignored.
  virtual void AddInterference(std::unique_ptr<QORIPolyInterference> interference) {
    if (interference) _interferences.push_back(std::move(interference));
  }
  /// Takes all that the other list has; null has none.
  virtual void AddInterferences(QORPolyInterferenceList* other);
  /// Takes one out without deleting it: from then on the caller owns it, and has to delete it or to put it
  /// into another list. Returns it, or null, with nothing to own, when it is not in the list.
  QORIPolyInterference* RemoveInterference(const QORIPolyInterference* interference);
  /// Takes all of them out in the same way.
  std::vector<QORIPolyInterference*> RemoveAllInterferences();

  int Size() const { return static_cast<int>(_interferences.size()); }
  /// From 1.
  QORIPolyInterference* operator[](int position) const { return _interferences[position - 1].get(); }
  virtual Iterator GetIterator() const;

  /// By the first objects' numbers, then the second ones', then by how many triangles of the first object
  /// take part. What is alike stays in its order.
  void Sort() { Sort(IdSort); }
  void Sort(Comparison comparison);
  /// Swaps the objects wherever the first one has the higher number.
  void SetLowerIdsFirst();

 private:
  static int IdSort(const QORIPolyInterference* first, const QORIPolyInterference* second);

  std::vector<std::unique_ptr<QORIPolyInterference>> _interferences;
};

/// Walk over the interferences in a list, which has to outlive it.
class QOR_EXPORT QORPolyInterferenceList::Iterator {
 public:
  explicit Iterator(const QORPolyInterferenceList& list) : _list(&list) {}

  void Begin() { _position = 1; }
  bool End() const { return _position > _list->Size(); }
  Iterator& operator++() {
    ++_position;
    return *this;
  }
  QORIPolyInterference* operator*() const { return (*_list)[_position]; }

 private:
  const QORPolyInterferenceList* _list;
  int _position = 1;
};

inline QORPolyInterferenceList::Iterator QORPolyInterferenceList::GetIterator() const {
  return Iterator(*this);
}

#pragma once

#include <map>
#include <utility>

#include "QORPolyInterfObjectPairWarnings.h"
#include "QORPolyRefCounted.h"

class QORIPolyInterference;

/// The warnings of a run, each once, by pairs of objects in the order of their numbers.
class QOR_EXPORT QORPolyInterfWarningList : public QORPolyRefCounted {
  using Pairs = std::map<std::pair<int, int>, QORPolyInterfObjectPairWarnings>;

 public:
  /// Walk over all warnings of a list, which has to outlive it.
  class Iterator {
   public:
    explicit Iterator(const QORPolyInterfWarningList& list) : _pairs(&list._pairs) { Begin(); }
    void Begin() {
      _pair = _pairs->begin();
      _index = 0;
    }
    bool End() const { return _pair == _pairs->end(); }
    Iterator& operator++() {
      if (++_index < _pair->second.Size()) return *this;
      ++_pair;
      _index = 0;
      return *this;
    }
    const QORPolyInterferenceWarning* operator*() const { return _pair->second[_index]; }

   private:
    const Pairs* _pairs;
    Pairs::const_iterator _pair;
    int _index = 0;
  };

  QORPolyInterfWarningList() = default;
  QORPolyInterfWarningList(const QORPolyInterfWarningList&) = delete;
  QORPolyInterfWarningList& operator=(const QORPolyInterfWarningList&) = delete;

  /// Returns false, and adds nothing, when the list holds an equal warning.
  bool AddWarning(const QORPolyInterferenceWarning& warning);
  void AddWarnings(const QORPolyInterfWarningList& other);

  /// Null when there is none. After a run on one set the two numbers may be given in either order.
  const QORPolyInterfObjectPairWarnings* GetObjectPairWarnings(int firstId, int secondId) const;
  /// The same for the two objects of a record, which may be null.
  const QORPolyInterfObjectPairWarnings* GetInterferenceWarnings(const QORIPolyInterference* record) const;
  bool IsEmpty() const { return _pairs.empty(); }
  Iterator GetIterator() const { return Iterator(*this); }

  void SetIsSingleListComputation(bool isSingle) { _isSingleList = isSingle; }

 private:
  Pairs _pairs;
  bool _isSingleList = false;
};

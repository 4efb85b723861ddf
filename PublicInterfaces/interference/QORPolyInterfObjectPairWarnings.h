#pragma once

#include <memory>
#include <vector>

#include "QORPolyInterferenceWarning.h"

/// The warnings about one pair of objects, in the order in which they came.
class QORPolyInterfObjectPairWarnings {
 public:
  /// Walk over the warnings of a pair, which has to outlive it.
  class Iterator {
   public:
    explicit Iterator(const QORPolyInterfObjectPairWarnings& pair) : _pair(&pair) {}
    void Begin() { _index = 0; }
    bool End() const { return _index >= _pair->Size(); }
    Iterator& operator++() {
      ++_index;
      return *this;
    }
    const QORPolyInterferenceWarning* operator*() const { return (*_pair)[_index]; }

   private:
    const QORPolyInterfObjectPairWarnings* _pair;
    int _index = 0;
  };

  void AddWarning(std::unique_ptr<const QORPolyInterferenceWarning> warning) {
    if (warning) _warnings.push_back(std::move(warning));
  }
  int Size() const { return static_cast<int>(_warnings.size()); }
  /// From 0.
  const QORPolyInterferenceWarning* operator[](int index) const { return _warnings[index].get(); }
  Iterator GetIterator() const { return Iterator(*this); }

 private:
  std::vector<std::unique_ptr<const QORPolyInterferenceWarning>> _warnings;
};

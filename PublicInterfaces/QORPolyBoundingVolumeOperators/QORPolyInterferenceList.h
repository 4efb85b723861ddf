#pragma once

#include <memory>
#include <vector>

#include "QORIPolyInterference.h"

/// The interferences that an operator found.
class QOR_EXPORT QORPolyInterferenceList : public QORPolyRefCounted {
 public:
  QORPolyInterferenceList() = default;
  QORPolyInterferenceList(const QORPolyInterferenceList&) = delete;
  QORPolyInterferenceList& operator=(const QORPolyInterferenceList&) = delete;

  void AddInterference(std::unique_ptr<QORIPolyInterference> interference) {
    _interferences.push_back(std::move(interference));
  }
  int Size() const { return static_cast<int>(_interferences.size()); }
  /// From 1.
  const QORIPolyInterference* operator[](int position) const { return _interferences[position - 1].get(); }

 private:
  std::vector<std::unique_ptr<QORIPolyInterference>> _interferences;
};

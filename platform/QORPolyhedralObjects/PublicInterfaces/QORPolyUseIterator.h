#pragma once

#include <span>

/// Walk over a list that a cell holds, without allocation; the cell may not be edited meanwhile.
template <class Use>
class QORPolyUseIterator {
 public:
  explicit QORPolyUseIterator(std::span<const Use> uses) : _uses(uses) {}
  void Begin() { _position = 0; }
  bool End() const { return _position >= _uses.size(); }
  QORPolyUseIterator& operator++() {
    ++_position;
    return *this;
  }

 protected:
  const Use& Current() const { return _uses[_position]; }

 private:
  std::span<const Use> _uses;
  std::size_t _position = 0;
};

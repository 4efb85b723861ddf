#pragma once

#include <algorithm>
#include <span>

class QORPolyFace;

/// Walk over the first use that each face makes of a cell; the cell may not be edited meanwhile.
template <class Use>
class QORPolyFaceUseIterator {
 public:
  explicit QORPolyFaceUseIterator(std::span<const Use> uses) : _uses(uses) { Begin(); }

  void Begin() { GoTo(0); }
  bool End() const { return _position >= _uses.size(); }
  QORPolyFaceUseIterator& operator++() {
    GoTo(_position + 1);
    return *this;
  }
  QORPolyFace* GetFace() const { return Current().face; }

 protected:
  const Use& Current() const { return _uses[_position]; }

 private:
  void GoTo(std::size_t position) {
    const auto isSame = [this](const Use& use) { return use.face == GetFace(); };
    for (_position = position; !End(); ++_position)
      if (GetFace() && std::ranges::none_of(_uses.first(_position), isSame)) return;
  }

  std::span<const Use> _uses;
  std::size_t _position = 0;
};

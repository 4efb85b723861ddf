#pragma once

#include <cstdint>
#include <vector>

namespace Poly::Planning {

/// Gives the numbers below a count, each once: the middle first, then the middles of the halves, and so on.
class QORPolyPPBisection {
 public:
  explicit QORPolyPPBisection(unsigned count) : _given(count) {}

  bool Next(unsigned& number) {
    for (; _parts <= _given.size(); _parts *= 2, _part = 0)
      while (_part < _parts) {
        number = static_cast<unsigned>((2 * _part++ + 1) * _given.size() / (2 * _parts));
        if (_given[number]) continue;
        _given[number] = true;
        return true;
      }
    return false;
  }

 private:
  std::vector<bool> _given;
  std::uint64_t _parts = 1, _part = 0;
};

}  // namespace Poly::Planning

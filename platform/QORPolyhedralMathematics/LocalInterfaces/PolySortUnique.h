#pragma once

#include <algorithm>
#include <functional>
#include <vector>

namespace Poly {

/// Sorts a list and keeps each element once. The order has to bring equal elements together.
template <class Element, class Less = std::less<>>
void SortUnique(std::vector<Element>& elements, Less less = {}) {
  std::sort(elements.begin(), elements.end(), less);
  elements.erase(std::unique(elements.begin(), elements.end()), elements.end());
}

}  // namespace Poly

#include "QORIPolyLayer.h"

namespace {

/// Turns the list of the old number of each new element into the list of the new number of each old one.
QORRawCollint Invert(std::span<const int> oldNumbers) {
  QORRawCollint newNumbers;
  if (!oldNumbers.empty()) newNumbers.Resize(*std::max_element(oldNumbers.begin(), oldNumbers.end()));
  for (std::size_t i = 0; i < oldNumbers.size(); ++i)
    if (oldNumbers[i]) newNumbers[oldNumbers[i]] = static_cast<int>(i) + 1;
  return newNumbers;
}

}  // namespace

zul::SharedPtr<QORIPolyLayer> QORIPolyLayer::Extract(std::span<const int> vertices,
                                                     std::span<const int> triangles) const {
  const zul::SharedPtr<QORIPolyLayer> copy = Clone();
  if (copy) copy->Compact(Invert(vertices), Invert(triangles));
  return copy;
}
